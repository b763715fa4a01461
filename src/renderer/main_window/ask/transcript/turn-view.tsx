import { ScrollText } from "lucide-react";
import { memo } from "react";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { askAnew } from "../ask-anew.ts";
import { Answer } from "./answer.tsx";
import { AnswerText } from "./answer-text.tsx";
import type { Turn } from "./list-turns.ts";
import { Question } from "./question.tsx";
import { Summaries } from "./summaries.tsx";

interface TurnViewProps {
  readonly threadId: string;
  readonly turn: Turn;
  /** Milliseconds since the epoch. */
  readonly nextAskedAt: number;
  /** Whether no later question was answered. */
  readonly isLatest: boolean;
}

/** One question and its answer. */
export const TurnView = memo(function TurnView({ threadId, turn, nextAskedAt, isLatest }: TurnViewProps) {
  const { question, executionId, answer, notice } = turn;
  if (notice !== undefined) return <Notice text={notice} />;
  const messageId = question?.messageId;
  const askAgain = async () => {
    try {
      if (question && messageId) await askAnew({ ...question, threadId, messageId });
    } catch (error) {
      notify("error", `It could not be asked again. ${explainBriefly(error)}`);
    }
  };
  return (
    <article className="group/turn flex flex-col gap-2">
      {question && <Question threadId={threadId} question={question} />}
      <Answer
        threadId={threadId}
        executionId={executionId}
        message={answer}
        isLatest={isLatest}
        onAskAgain={messageId ? () => void askAgain() : undefined}
      />
      <Summaries from={turn.askedAt} until={nextAskedAt} />
    </article>
  );
});

/** What a new conversation was told of the one that it goes on with. */
const Notice = ({ text }: { readonly text: string }) => (
  <details className="rounded-xl border border-border-subtle px-4 py-2.5 text-text-secondary">
    <summary className="flex items-center gap-2 rounded">
      <ScrollText aria-hidden className="size-4 text-text-tertiary" />
      What was said before, in short
    </summary>
    <div className="mt-2 border-t border-border-subtle pt-3">
      <AnswerText text={text} />
    </div>
  </details>
);
