/*
 * Shows one answer next to another that can be chosen, with a sentence on how they differ. The
 * dialog works out the other answer anew on each render from the chosen id and the list it is
 * given. Both runs then go to Difference, which asks for the comparison by their ids, and to one
 * ComparedRun each.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { EventStoreIpcChannel } from "../../../../../shared/channels/event-store.ts";
import { ask } from "../../bridge/ask.ts";
import { formatMoment } from "../../formats/times.ts";
import { Dialog } from "../../primitives/dialog.tsx";
import { Labelled } from "../../primitives/field.tsx";
import { Select } from "../../primitives/select.tsx";
import { Problem } from "../../problems/problem.tsx";
import { ComparedRun } from "./compared-run.tsx";
import { describeDifference } from "./describe-difference.ts";
import type { RunOfAnswer } from "./run-of-answer.ts";

interface CompareDialogProps {
  readonly run: RunOfAnswer;
  /**
   * Their order matters: without a choice, the first with the same question is compared, or else
   * the first of all.
   */
  readonly others: readonly RunOfAnswer[];
  readonly onClose: () => void;
}

/** Two answers side by side, with what they took and how they came about. */
export function CompareDialog({ run, others, onClose }: CompareDialogProps) {
  // Undefined until somebody chooses. An id that is no longer among the others finds nothing, and
  // the fallbacks below apply again.
  const [chosenId, setChosenId] = useState<string>();
  // The same question, asked again, is what one wants to compare most.
  const other =
    others.find(({ executionId }) => executionId === chosenId) ??
    others.find(({ question }) => question === run.question) ??
    others[0];
  // Only an empty list leads here, as its first entry is the last fallback.
  if (!other) {
    return (
      <Dialog title="Compare answers" onClose={onClose}>
        <p className="pb-5">
          This is the only answer so far. Ask again, or ask something else, and compare the two then.
        </p>
      </Dialog>
    );
  }
  return (
    <Dialog title="Compare answers" width="large" onClose={onClose}>
      <Labelled label="Compare with">
        {({ id }) => (
          <Select
            id={id}
            className="w-full"
            value={other.executionId}
            options={others.map(({ executionId, question, askedAt }) => ({
              value: executionId,
              label: question || "An earlier question",
              hint: formatMoment(askedAt),
            }))}
            onChange={setChosenId}
          />
        )}
      </Labelled>
      <Difference run={run} other={other} />
      <div className="grid gap-x-6 gap-y-8 pb-5 sm:grid-cols-2">
        <ComparedRun title="This answer" run={run} />
        <ComparedRun title="The other answer" run={other} />
      </div>
    </Dialog>
  );
}

function Difference({ run, other }: { readonly run: RunOfAnswer; readonly other: RunOfAnswer }) {
  // It is part of the query key as well, so another choice is another query with its own cached
  // result.
  const request = { runA: run.executionId, runB: other.executionId };
  const { data, error, refetch } = useQuery({
    queryKey: ["run-difference", request],
    queryFn: () => ask(EventStoreIpcChannel.EVENTSTORE_DIFF_RUNS, request),
  });
  if (error) {
    return <Problem what="The two could not be compared." error={error} onRetry={() => void refetch()} />;
  }
  // The paragraph stands there before the data does: its least height keeps the columns below from
  // jumping, and a screen reader can announce the text when it is filled in.
  return (
    <p role="status" className="my-4 min-h-5 text-text-secondary">
      {data && describeDifference(data)}
    </p>
  );
}
