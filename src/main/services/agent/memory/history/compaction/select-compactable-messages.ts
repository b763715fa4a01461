/*
 * Splits a conversation into the newest messages, which are sent word for word, and the older ones
 * that a summary may replace. The sliding window is chosen first; its first message then marks the
 * point before which older messages are read. That older part is bounded by a message count and a
 * token estimate, and is eligible once it has enough messages.
 */
import type { AgentMessage } from "../../messages/agent-message.ts";
import { MINIMUM_TRIMMED_MESSAGES } from "../checkpoints/summary-checkpoint-options.ts";
import type { MessagePosition } from "../message-position.ts";
import { type BackwardReading, type HistorySource, readBackwards } from "../read-backwards.ts";
import { costOf, type MessageWindow, selectSlidingWindow } from "../select-sliding-window.ts";

export interface BoundedSelection extends BackwardReading {
  readonly maxMessages: number;
  readonly maxTokens: number;
}

export interface CompactableRequest {
  readonly store: HistorySource;
  readonly threadId: string;
  readonly historyBudget: number;
  readonly totalMessages?: number | undefined;
  readonly pageSize?: number | undefined;
  readonly maxCompactableMessages?: number | undefined;
  readonly maxCompactableTokens?: number | undefined;
  readonly minimumTrimmedMessages?: number | undefined;
}

/** What of a conversation can be compacted. */
export interface CompactionEligibility {
  readonly totalMessages: number;
  /** What is sent word for word anyway. */
  readonly selectedWindow: MessageWindow;
  /** The oldest first. */
  readonly compactableMessages: readonly AgentMessage[];
  /** How many older ones have to wait. */
  readonly compactableOmittedMessageCount: number;
  readonly minimumTrimmedMessages: number;
  readonly eligible: boolean;
}

const COMPACTION_MESSAGE_CAP = 400;

export async function selectCompactableMessages(request: CompactableRequest): Promise<CompactionEligibility> {
  const { store, threadId, historyBudget, pageSize } = request;
  const { minimumTrimmedMessages = MINIMUM_TRIMMED_MESSAGES } = request;
  const totalMessages = request.totalMessages ?? (await store.getMessageCount(threadId));
  const reading = { store, threadId, pageSize };
  const selectedWindow = await selectSlidingWindow({ ...reading, totalMessages, historyBudget });
  // The first message of the window is the border. An empty window has no border and yields
  // nothing to compact.
  const compactableMessages = await selectBefore(selectedWindow.messages[0], request);
  const selectedCount = selectedWindow.messages.length;
  // With 500 messages, 60 in the window and 400 selected to compact, 440 are trimmed and 40 have
  // to wait. An empty window counts as nothing trimmed, in step with the empty selection.
  const trimmedCount = selectedCount > 0 ? totalMessages - selectedCount : 0;
  return {
    totalMessages,
    selectedWindow,
    compactableMessages,
    minimumTrimmedMessages,
    compactableOmittedMessageCount: Math.max(0, trimmedCount - compactableMessages.length),
    eligible: compactableMessages.length >= minimumTrimmedMessages,
  };
}

/** The newest messages within both limits, and the very newest in any case. */
export async function selectBoundedOlderMessages({
  maxMessages,
  maxTokens,
  ...reading
}: BoundedSelection): Promise<MessageWindow> {
  const messageLimit = atLeastOne(maxMessages);
  const tokenLimit = atLeastOne(maxTokens);
  const selected: AgentMessage[] = [];
  let tokenEstimate = 0;
  for await (const message of readBackwards(reading)) {
    const cost = costOf(message);
    // The first message read is exempt, so that one message above the limit can't block
    // compaction. With a limit of 100, costs of 60 and 50 keep the first alone.
    if (selected.length > 0 && tokenEstimate + cost > tokenLimit) break;
    selected.push(message);
    tokenEstimate += cost;
    // The estimate can be above the limit here just after the first message; stopping at once
    // spares the reading of another one.
    if (selected.length >= messageLimit || tokenEstimate > tokenLimit) break;
  }
  // Messages were collected newest first and are handed back oldest first.
  return { messages: selected.reverse(), tokenEstimate };
}

async function selectBefore(
  before: MessagePosition | undefined,
  { store, threadId, pageSize, historyBudget, ...limits }: CompactableRequest,
): Promise<readonly AgentMessage[]> {
  if (!before) return [];
  const { maxCompactableMessages: maxMessages = COMPACTION_MESSAGE_CAP } = limits;
  // Without a limit of its own, the older part may cost as much as the history budget.
  const { maxCompactableTokens: maxTokens = historyBudget } = limits;
  const older = await selectBoundedOlderMessages({
    store,
    threadId,
    pageSize,
    before,
    maxMessages,
    maxTokens,
  });
  return older.messages;
}

/**
 * Rounds down, but not below 1: 2.7 gives 2, and 0 gives 1.
 */
function atLeastOne(limit: number): number {
  return Math.max(1, Math.floor(limit));
}
