/*
 * Lists what was done for each question, folded up until one opens it. The parts of a turn come
 * from its kept answer or else from the live one, and only the pieces that groupParts marks as
 * steps are drawn. A turn without steps draws no item, so the list may be empty.
 */
import { ChevronRight } from "lucide-react";
import { useMemo } from "react";
import { countOf } from "../../formats/numbers.ts";
import { isOpen } from "../live/live-answers.ts";
import { useLiveAnswer } from "../live/use-live-answers.ts";
import { findKeptAnswer } from "../transcript/find-kept-answer.ts";
import { groupParts } from "../transcript/group-parts.ts";
import type { Turn } from "../transcript/list-turns.ts";
import { Steps } from "../transcript/steps.tsx";

/** What the assistant did for each question, the latest first. */
export const StepsSoFar = ({ turns }: { readonly turns: readonly Turn[] }) => (
  <ul className="flex flex-col gap-0.5">
    {turns.toReversed().map((turn) => (
      <StepsOfTurn key={turn.id} turn={turn} />
    ))}
  </ul>
);

function StepsOfTurn({ turn: { question, executionId = "", answer } }: { readonly turn: Turn }) {
  // Hooks can't be skipped, so this one is called even for a turn without an executionId.
  const live = useLiveAnswer(executionId);
  // The kept answer goes first; the live one fills in where there is none or it has no parts.
  const parts = findKeptAnswer(answer, live)?.parts ?? live?.parts;
  const steps = useMemo(
    () => groupParts(parts ?? []).flatMap((piece) => (piece.kind === "steps" ? piece.steps : [])),
    [parts],
  );
  if (steps.length === 0) return null;
  // The steps count as growing only while there is a live answer and it is still open.
  return (
    <li>
      <details className="group/steps">
        <summary className="-mx-2 flex h-8 items-center gap-2 rounded-md px-2 hover:bg-surface-2">
          <ChevronRight
            aria-hidden
            className="size-4 shrink-0 text-text-tertiary transition-transform group-open/steps:rotate-90"
          />
          <span dir="auto" className="min-w-0 flex-1 truncate">
            {question?.text || "An earlier question"}
          </span>
          <span className="shrink-0 text-xs text-text-tertiary">{countOf(steps.length, "step")}</span>
        </summary>
        <div className="pt-1 pb-2 pl-4 text-sm">
          <Steps steps={steps} isGrowing={live !== undefined && isOpen(live)} />
        </div>
      </details>
    </li>
  );
}
