import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { unfinishedAnswerIdOf } from "../../../../../shared/agent/turn-message-ids.ts";
import { isOpen, type LiveAnswer } from "../live/live-answers.ts";

/** The answer as it is kept, unless the window has seen more of it: its beginning is kept while it is written. */
export function findKeptAnswer(
  message: HistoryMessage | undefined,
  live: LiveAnswer | undefined,
): HistoryMessage | undefined {
  if (!live || live.parts.length === 0) return message;
  const hasSeenMore = message?.id === unfinishedAnswerIdOf(live.executionId);
  return isOpen(live) || hasSeenMore ? undefined : message;
}
