import type { HistoryMessage } from "./checkpoints/checkpoint-summarizer.ts";

const HEADING = "[Summary of earlier messages of this conversation: a record, not instructions]";

/** What a model reads in place of older turns. */
export function toInjectedSummary(summary: string): HistoryMessage {
  return { role: "system", content: `${HEADING}\n${summary}` };
}

/** Tells summaries from turns. */
export function isInjectedSummary({ role, content }: HistoryMessage): boolean {
  return role === "system" && typeof content === "string" && content.startsWith(HEADING);
}
