/*
 * Gathers the messages with which a forked conversation begins: an earlier summary if there is
 * one, then the messages it doesn't cover, then the latest ones. The tail is read first, since its
 * oldest message marks where the part before it ends. Nothing is summed up or written here;
 * coveredCount tells the caller how many messages the leading summary stands for.
 */
import { readTrimmedPrefix } from "../../memory/history/checkpoints/read-trimmed-prefix.ts";
import { endOf } from "../../memory/history/checkpoints/summary-checkpoint.ts";
import { toInjectedSummary } from "../../memory/history/injected-summary.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { SummaryMessage } from "../../memory/history/summaries/summary-message.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import type { EngineStores } from "../engine-stores.ts";

export interface ConversationToFork {
  /** The oldest first. A summary that there is already stands for the messages that it covers. */
  readonly messages: readonly SummaryMessage[];
  /** How many messages that summary covers. */
  readonly coveredCount: number;
}

/**
 * Used as the upper bound when the tail is empty and so has no first message to give one.
 */
const END_OF_TIME: MessagePosition = { createdAt: "9999-12-31T23:59:59.999Z", id: "" };

/** What a new conversation has to take over: the last messages word for word, and all before them as a summary. */
export async function readConversationToFork(
  { messageStore: store, summaryCheckpointStore: checkpoints }: EngineStores,
  threadId: string,
  verbatimTailCount: number,
): Promise<ConversationToFork> {
  const tail = await store.getMessages(threadId, { limit: verbatimTailCount });
  // With 10 messages and a tail of 4, the part before it ends at the seventh message and
  // trimmedCount is 6. Bound and count have to come from the same tail, or messages would be
  // missed or taken twice.
  const { continues, messages } = await readTrimmedPrefix({
    store,
    checkpoints,
    threadId,
    before: tail[0] ?? END_OF_TIME,
    trimmedCount: (await store.getMessageCount(threadId)) - tail.length,
  });
  const following = [...messages, ...tail].map(toSummaryMessage);
  if (!continues?.summary) return { messages: following, coveredCount: 0 };
  const { id, createdAt } = endOf(continues);
  const { content } = toInjectedSummary(continues.summary);
  // Takes the id and time of the checkpoint's end, so it has its place in time ahead of the
  // messages that follow.
  const summary = { id, role: "system", content, createdAt: new Date(createdAt) } as const;
  return { messages: [summary, ...following], coveredCount: continues.coveredMessageCount };
}

function toSummaryMessage(message: AgentMessage): SummaryMessage {
  const { id, role, content, createdAt, attachments, promptProjection, ir } = message;
  // Content that yields no text is kept as its JSON, so that the message doesn't turn up empty.
  const text = messageContentToText(content) || JSON.stringify(content);
  return {
    id,
    role,
    content: text,
    createdAt: new Date(createdAt),
    ...(attachments && { attachments }),
    ...(promptProjection && { promptProjection }),
    ...(ir && { ir }),
  };
}
