/*
 * Lists the thoughts and tool calls of one group as lines that open to show more. Long groups
 * begin with a line that stands for the earlier steps, until it is clicked. Each step keeps for
 * itself whether it is open, while the list tells it whether it is still going on.
 */
import { ChevronRight, CircleAlert, Lightbulb } from "lucide-react";
import { memo, type ReactNode, useState } from "react";
import { REFUSALS } from "../../agents/find-refusal.ts";
import { useTools } from "../../agents/use-tools.ts";
import { countOf } from "../../formats/numbers.ts";
import { cx } from "../../primitives/cx.ts";
import { Spinner } from "../../primitives/spinner.tsx";
import { AnswerText } from "./answer-text.tsx";
import { describeStep } from "./describe-step.ts";
import type { AnswerPiece, ToolCall } from "./group-parts.ts";
import { ToolCallDetails } from "./tool-call-details.tsx";

/**
 * Nothing counts as running or growing without isGrowing, so a call left pending in an ended
 * answer shows no spinner.
 */
type StepsProps = Pick<Extract<AnswerPiece, { kind: "steps" }>, "steps"> & {
  /** Whether the last of them may still go on. */
  readonly isGrowing: boolean;
};

/** More would push the answer out of sight. */
const LISTED_STEPS = 4;

/** What the assistant thought and did: calm lines that open. */
export function Steps({ steps, isGrowing }: StepsProps) {
  const [showsAll, setShowsAll] = useState(false);
  // The line for the hidden steps takes one of the four places. Four steps are all shown; of five,
  // 5 - 4 + 1 = 2 are hidden, and three stand below the line. That also means the line never
  // stands for a single step. Since the list is cut, the index within it needs the hidden ones
  // added to find the last step.
  const hidden = showsAll || steps.length <= LISTED_STEPS ? 0 : steps.length - LISTED_STEPS + 1;
  return (
    <ul aria-label="Steps" className="flex flex-col gap-0.5">
      {hidden > 0 && (
        <li>
          <StepLine icon={<ChevronRight aria-hidden className="size-4" />} onClick={() => setShowsAll(true)}>
            {countOf(hidden, "earlier step")}
          </StepLine>
        </li>
      )}
      {steps.slice(hidden).map((step, index) => (
        <li key={step.partId}>
          {step.kind === "reasoning" ? (
            <Thought text={step.text} isGrowing={isGrowing && hidden + index === steps.length - 1} />
          ) : (
            <ToolStep call={step} isRunning={isGrowing && step.status === "pending"} />
          )}
        </li>
      ))}
    </ul>
  );
}

interface StepLineProps {
  readonly icon: ReactNode;
  /**
   * Left out for a line that doesn't open anything below itself, which then has neither an arrow
   * at its end nor an expanded state for screen readers.
   */
  readonly isOpen?: boolean;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

const StepLine = ({ icon, isOpen, onClick, children }: StepLineProps) => (
  <button
    type="button"
    aria-expanded={isOpen}
    onClick={onClick}
    className="group/step -mx-1.5 flex max-w-full min-h-7 items-center gap-2 rounded-md px-1.5 text-left text-text-secondary transition-colors hover:bg-surface-2 hover:text-text-primary"
  >
    <span className="flex size-4 shrink-0 items-center justify-center text-text-tertiary">{icon}</span>
    <span className="min-w-0 truncate">{children}</span>
    {isOpen !== undefined && (
      <ChevronRight
        aria-hidden
        className={cx(
          "size-3.5 shrink-0 text-text-tertiary transition-transform",
          isOpen
            ? "rotate-90"
            : "opacity-0 group-hover/step:opacity-100 group-focus-visible/step:opacity-100",
        )}
      />
    )}
  </button>
);

const Opened = ({ children }: { readonly children: ReactNode }) => (
  <div className="mt-1 mb-2 ml-2 border-l-2 border-border-subtle pl-4">{children}</div>
);

/**
 * Memoized, so that a thought whose text stands still isn't drawn again with every new part of the
 * answer.
 */
const Thought = memo(function Thought({ text, isGrowing }: { text: string; isGrowing: boolean }) {
  // Kept under the part's id, so it stays open while steps are added. It is lost once the thought
  // slips among the hidden steps, as it is then unmounted.
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <StepLine
        icon={<Lightbulb aria-hidden className={cx("size-4", isGrowing && "animate-pending")} />}
        isOpen={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        {isGrowing ? "Thinking" : "Thought about it"}
      </StepLine>
      {isOpen && (
        <Opened>
          <div className="text-text-secondary [&_.content]:text-sm">
            <AnswerText text={text} isGrowing={isGrowing} />
          </div>
        </Opened>
      )}
    </>
  );
});

/**
 * The call is compared by identity. groupParts makes a new copy of a refused call each time it
 * runs, so such a step is drawn again after each grouping.
 */
const ToolStep = memo(function ToolStep({ call, isRunning }: { call: ToolCall; isRunning: boolean }) {
  const [isOpen, setOpen] = useState(false);
  // Until the tools are loaded, the step is described with an empty list.
  const { data: tools = [] } = useTools();
  const { icon: Icon, name, subject } = describeStep(call, tools);
  // A refused call has the status of an error as well. It is left out here, so that the line gives
  // the reason for the refusal instead of saying that it didn't work.
  const hasFailed = call.status === "error" && !call.refusal;
  // Running comes first, then failure. A refused call keeps the icon of its tool.
  const icon = isRunning ? <Spinner /> : hasFailed ? <CircleAlert aria-hidden /> : <Icon aria-hidden />;
  return (
    <>
      <StepLine icon={icon} isOpen={isOpen} onClick={() => setOpen(!isOpen)}>
        {name}
        {subject && <span className="text-text-tertiary"> “{subject}”</span>}
        {hasFailed && <span className="text-error-foreground"> · didn’t work</span>}
        {call.refusal && ` · ${REFUSALS[call.refusal]}`}
      </StepLine>
      {isOpen && (
        <Opened>
          <ToolCallDetails call={call} />
        </Opened>
      )}
    </>
  );
});
