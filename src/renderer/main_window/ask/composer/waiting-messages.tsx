/*
 * Lists the messages of a conversation that wait behind the running answer, each with a button
 * that hands it to takeBack. The list follows the live answer states, so a message leaves it once
 * its state is no longer waiting.
 */
import { Clock, Undo2 } from "lucide-react";
import { IconButton } from "../../primitives/icon-button.tsx";
import { useAnswerStates } from "../live/use-live-answers.ts";
import { takeBack } from "./take-back.ts";

interface WaitingMessagesProps {
  readonly threadId: string;
  readonly runningExecutionId: string | undefined;
}

/** What was sent while an answer was being written: each has its turn after it. */
export function WaitingMessages({ threadId, runningExecutionId }: WaitingMessagesProps) {
  // The running answer can itself still be in the waiting state, so it is left out by its id; the
  // stop button deals with that one.
  const waiting = useAnswerStates(threadId).filter(
    ({ state, executionId }) => state === "waiting" && executionId !== runningExecutionId,
  );
  if (waiting.length === 0 || !runningExecutionId) return null;
  return (
    <ul aria-label="Answered next" className="flex flex-col border-b border-border-subtle py-1">
      {waiting.map((answer) => (
        <li key={answer.executionId} className="flex items-center gap-2 pr-1.5 pl-3.5 text-text-secondary">
          <Clock aria-hidden className="size-3.5 shrink-0" />
          <span className="shrink-0">Next:</span>
          <span className="min-w-0 flex-1 truncate">{answer.prompt}</span>
          <IconButton icon={Undo2} label="Take back" onClick={() => void takeBack(answer)} />
        </li>
      ))}
    </ul>
  );
}
