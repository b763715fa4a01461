/*
 * Shows the answer controls of a question and sends a yes or a no through useAnswer. Which face it
 * shows depends on the refusal comment: while that is undefined, the caller's fields stand there
 * with the accept button, and any string, even an empty one, puts the reason field in their place.
 * A yes first runs the caller's accept callback, which may add data to the answer or hold it back;
 * a no carries the trimmed reason. Both ways end in the same mutation, and a second answer is
 * blocked while one is being prepared or sent.
 */
import { type ReactNode, useState } from "react";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { TextField } from "../primitives/field.tsx";
import { Problem } from "../problems/problem.tsx";
import { isDeliberate, useMoves } from "./deliberate.ts";
import { type Answer, useAnswer } from "./use-answer.ts";
import { useTyped } from "./use-typed.ts";

interface AnswerFormProps {
  readonly question: HITLRequest;
  /** What the button does: "Allow". */
  readonly acceptLabel: string;
  /** For questions that are not about doing something, where a no needs no reason: "Skip". */
  readonly skipLabel?: string | undefined;
  /** Whether a yes does what can't be undone. */
  readonly isGrave?: boolean;
  /** Whether that can be undone. */
  readonly consequence?: string | undefined;
  /**
   * Defaults to true. False disables the accept button and also stops a submit by keyboard,
   * because accept checks it again.
   */
  readonly isReady?: boolean;
  /** What goes with a yes. Without an answer something is still missing, which the fields say themselves. */
  readonly accept?: () => Promise<Omit<Answer, "accepted"> | undefined>;
  readonly children?: ReactNode;
}

/** Takes a yes, with what belongs to it, or a no, with what should be different. */
export function AnswerForm({ question, acceptLabel, isGrave, isReady = true, ...form }: AnswerFormProps) {
  // Undefined means no refusal has been started, while "" means the reason field is open and still
  // empty. Testing for truthiness instead would close the field as soon as its text was deleted.
  const [comment, setComment] = useTyped(`${question.id} refusal`);
  const [isPreparing, setPreparing] = useState(false);
  const answer = useAnswer(question);
  const isRefusing = comment !== undefined;
  // Two stretches follow each other: isPreparing covers the wait for the caller's callback,
  // isPending the sending itself.
  const isBusy = isPreparing || answer.isPending;
  const accept = async () => {
    if (!isDeliberate() || !isReady || isBusy) return;
    setPreparing(true);
    try {
      // Without a callback the empty object stands for a plain yes. An undefined result sends
      // nothing and leaves the form open.
      const given = form.accept ? await form.accept() : {};
      if (given) answer.mutate({ accepted: true, ...given });
    } finally {
      // Runs after a throw as well, or the buttons would stay busy and the question could not be
      // answered any more.
      setPreparing(false);
    }
  };
  const refuse = () => {
    if (isBusy) return;
    const reason = comment?.trim();
    // A reason of blanks only trims to "", and spreading "" adds no property, so "  " gives {
    // accepted: false } while " use a copy " adds comment: "use a copy".
    answer.mutate({ accepted: false, ...(reason && { comment: reason }) });
  };
  return (
    <form
      className="mt-4 flex flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        if (isRefusing) refuse();
        else void accept();
      }}
    >
      {isRefusing ? <ReasonField comment={comment} onChange={setComment} /> : form.children}
      {answer.isError && <Problem what="The answer could not be sent." error={answer.error} />}
      <div className="flex flex-wrap items-center justify-end gap-2">
        {form.consequence && !isRefusing && (
          <p
            className={cx(
              "min-w-0 flex-[1_1_14rem]",
              isGrave ? "font-medium text-error-foreground" : "text-text-tertiary",
            )}
          >
            {form.consequence}
          </p>
        )}
        <div className="flex flex-wrap justify-end gap-2">
          {isRefusing ? (
            <>
              <Button onClick={() => setComment(undefined)}>Back</Button>
              <Button kind="primary" busy={isBusy} onClick={refuse}>
                Refuse
              </Button>
            </>
          ) : (
            <>
              <Button onClick={form.skipLabel ? () => isDeliberate() && refuse() : () => setComment("")}>
                {form.skipLabel ?? "Refuse"}
              </Button>
              <Button
                kind={isGrave ? "danger" : "primary"}
                disabled={!isReady}
                busy={isBusy}
                onClick={() => void accept()}
              >
                {acceptLabel}
              </Button>
            </>
          )}
        </div>
      </div>
    </form>
  );
}

interface ReasonFieldProps {
  readonly comment: string;
  readonly onChange: (comment: string | undefined) => void;
}

function ReasonField({ comment, onChange }: ReasonFieldProps) {
  // Notes the time when the field appears and again when it goes, so a press on the accept button
  // right after "Back" or Escape is ignored until things have settled.
  useMoves();
  return (
    <TextField
      autoFocus
      label="What should be different?"
      hint="You can leave this empty."
      value={comment}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={(event) => event.key === "Escape" && onChange(undefined)}
    />
  );
}
