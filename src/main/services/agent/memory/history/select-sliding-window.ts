/*
 * Chooses how much of the end of a conversation fits a token budget. One function reads from the
 * store, newest first, and stops at the first message that is too much; another cuts a window
 * already in memory without reading again. Both price messages with the same function, as does the
 * plain total of a list, so their estimates can be compared.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import type { AgentMessage } from "../messages/agent-message.ts";
import { type BackwardReading, readBackwards } from "./read-backwards.ts";

/** The end of a conversation, the oldest message first. */
export interface MessageWindow {
  readonly messages: readonly AgentMessage[];
  readonly tokenEstimate: number;
}

export interface WindowRequest extends Omit<BackwardReading, "before"> {
  /**
   * Used for the log only; it has no influence on what is selected.
   */
  readonly totalMessages: number;
  /** In tokens. */
  readonly historyBudget: number;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.history");

/** Tells the model who says a message, and where it ends. */
const FRAME_TOKENS = 5;

/**
 * A stored count is taken as it is, even 0; the frame is added to estimates only. A stored 10
 * costs 10, an estimated 10 costs 15.
 */
export function costOf({ tokenCount, content }: Pick<AgentMessage, "tokenCount" | "content">): number {
  const text = typeof content === "string" ? content : JSON.stringify(content);
  return tokenCount ?? estimateTokens(text) + FRAME_TOKENS;
}

/** The newest messages that fit the budget together, and the newest one in any case. */
export async function selectSlidingWindow({
  totalMessages,
  historyBudget,
  ...reading
}: WindowRequest): Promise<MessageWindow> {
  // Without a budget not even the newest message is kept, and nothing is read.
  if (historyBudget <= 0) return { messages: [], tokenEstimate: 0 };
  const { threadId } = reading;
  const selected: AgentMessage[] = [];
  let accumulated = 0;
  for await (const message of readBackwards(reading)) {
    const cost = costOf(message);
    // With a budget of 100 and costs of 60, 30 and 20 from the newest on, the first two make 90
    // and the third would make 110, so two are kept.
    if (accumulated + cost > historyBudget) {
      const details = { threadId, historyBudget, accumulated, totalMessages };
      if (selected.length > 0) {
        const selectedCount = selected.length;
        const truncatedCount = totalMessages - selectedCount;
        const counts = { selectedCount, truncatedCount };
        logger.debug("Sliding window budget reached, truncating older messages", { ...details, ...counts });
        // Smaller messages further back are not tried, so the window has no gaps. Leaving the loop
        // also ends the reading of pages.
        break;
      }
      logger.debug("Sliding window retained newest message that exceeds history budget", details);
      return { messages: [message], tokenEstimate: cost };
    }
    selected.push(message);
    accumulated += cost;
  }
  return { messages: selected.reverse(), tokenEstimate: accumulated };
}

/** What is left of a window that gets a smaller budget. */
export function narrowWindow({ messages }: MessageWindow, historyBudget: number): MessageWindow {
  let tokenEstimate = 0;
  let start = messages.length;
  while (start > 0) {
    const cost = costOf(messages[start - 1]!);
    // The second condition lets the newest message in whatever it costs, here even with a budget
    // of 0.
    if (tokenEstimate + cost > historyBudget && start < messages.length) break;
    tokenEstimate += cost;
    start -= 1;
  }
  return { messages: messages.slice(start), tokenEstimate };
}

export function windowOf(messages: readonly AgentMessage[]): MessageWindow {
  return { messages, tokenEstimate: messages.reduce((sum, message) => sum + costOf(message), 0) };
}
