import { ChevronLeft, ChevronRight, type LucideIcon } from "lucide-react";
import { IconButton } from "../../primitives/icon-button.tsx";
import type { Fork } from "./branch-tree.ts";

interface BranchStepperProps {
  readonly fork: Fork;
  readonly onChoose: (turnId: number) => void;
}

const NAMES = {
  question: { one: "Question", previous: "Previous question", next: "Next question" },
  answer: { one: "Answer", previous: "Previous answer", next: "Next answer" },
};

/** The button that was used stands in another place of the text once the other branch is shown. */
let used: { readonly turnId: number; readonly direction: number } | null = null;

/** Leads from an edited question or a repeated answer to the others. */
export function BranchStepper({ fork: { kind, turns, shown }, onChoose }: BranchStepperProps) {
  const names = NAMES[kind];
  const position = turns.indexOf(shown);
  const step = (direction: number, label: string, icon: LucideIcon) => {
    const turnId = turns[position + direction];
    return (
      <IconButton
        ref={(button) => {
          if (used?.turnId !== shown || used.direction !== direction) return;
          used = null;
          button?.focus({ preventScroll: true });
        }}
        icon={icon}
        label={label}
        side="top"
        // One that is disabled would lose the focus.
        aria-disabled={turnId === undefined}
        className="size-5 outline-offset-0 aria-disabled:opacity-40"
        onClick={() => {
          if (turnId === undefined) return;
          used = { turnId, direction };
          onChoose(turnId);
        }}
      />
    );
  };
  return (
    <fieldset
      aria-label={`${names.one} ${position + 1} of ${turns.length}`}
      className="-my-1 -mr-1 flex items-center gap-1"
    >
      {step(-1, names.previous, ChevronLeft)}
      <span aria-hidden className="text-xs text-text-tertiary tabular-nums">
        {position + 1} of {turns.length}
      </span>
      {step(1, names.next, ChevronRight)}
    </fieldset>
  );
}
