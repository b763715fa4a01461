import { NOTHING_READS_ON, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { toHistoryMessage } from "./checkpoints/checkpoint-summarizer.ts";
import type { SelectedSummaries } from "./checkpoints/select-summaries.ts";
import { endOf, startOf } from "./checkpoints/summary-checkpoint.ts";
import type { HydratedHistory } from "./hydrated-history.ts";
import { toInjectedSummary } from "./injected-summary.ts";
import { isBefore } from "./message-position.ts";
import { type MessageWindow, windowOf } from "./select-sliding-window.ts";

/** What a model is about to be sent of a conversation. */
export interface AssembledHistory {
  readonly summaries: SelectedSummaries;
  /** What is sent word for word. */
  readonly window: MessageWindow;
  /** The part of it that leaves room for summaries. What is older gets one. */
  readonly recent: MessageWindow;
}

/** Whether nothing is left out: one summary covers all that is older than the messages. */
export function isComplete({ summaries, window }: AssembledHistory, totalMessages: number): boolean {
  const { messages } = window;
  if (messages.length >= totalMessages) return true;
  return summaries.checkpoints.some((checkpoint) => {
    const later = messages.filter((message) => isBefore(endOf(checkpoint), message));
    return checkpoint.coveredMessageCount + later.length >= totalMessages;
  });
}

/**
 * Leaves out what is summarized, unless it is recent. Where the messages begin stays the same over many turns then, and
 * providers recognize what they have read before.
 */
export function withoutSummarized(
  { messages }: MessageWindow,
  recent: MessageWindow,
  { checkpoints }: SelectedSummaries,
): MessageWindow {
  const [oldest] = messages;
  // What comes before a summary's own stretch is not summarized by it.
  const latest = checkpoints.findLast((checkpoint) => oldest && !isBefore(oldest, startOf(checkpoint)));
  const firstRecent = messages.length - recent.messages.length;
  const firstNew = latest ? messages.findIndex((message) => isBefore(endOf(latest), message)) : 0;
  return windowOf(messages.slice(firstNew < 0 ? firstRecent : Math.min(firstNew, firstRecent)));
}

export function toHydratedHistory(history: AssembledHistory, totalMessages: number): HydratedHistory {
  const { window, summaries } = history;
  const { checkpoints, selected, omitted } = summaries;
  const earlier = tellPart(
    checkpoints.map(({ summary }) => summary ?? ""),
    { goesOn: !isComplete(history, totalMessages), readsOn: NOTHING_READS_ON },
  );
  return {
    messages: [...earlier.map(toInjectedSummary), ...window.messages.map(toHistoryMessage)],
    selectedTokenEstimate: summaries.tokenEstimate + window.tokenEstimate,
    totalMessages,
    ...((selected.length > 0 || omitted.length > 0) && { summaryCheckpoints: { selected, omitted } }),
  };
}
