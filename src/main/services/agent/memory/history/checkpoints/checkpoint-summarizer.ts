/*
 * Puts one call of a summarizer into a fixed form: messages go in with role and content alone, and
 * the answer comes out as an object whose text has passed requireSummary.
 */
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { AgentMessage } from "../../messages/agent-message.ts";
import { requireSummary } from "../require-summary.ts";
import type { SummaryCheckpoint } from "./summary-checkpoint.ts";

/** What a model is told of an earlier message. */
export type HistoryMessage = Pick<AgentMessage, "role" | "content">;

export interface CheckpointSummary {
  readonly summary: string;
  readonly tokenCount?: number;
  readonly metadata?: Readonly<PlainRecord>;
}

/** Sums up a stretch of a conversation. */
export type CheckpointSummarizer = (
  messages: readonly HistoryMessage[],
  checkpoint: SummaryCheckpoint,
) => Promise<string | CheckpointSummary>;

export const toHistoryMessage = ({ role, content }: HistoryMessage): HistoryMessage => ({ role, content });

export async function summarizeForCheckpoint(
  summarizer: CheckpointSummarizer,
  messages: readonly HistoryMessage[],
  checkpoint: SummaryCheckpoint,
): Promise<CheckpointSummary> {
  const result = await summarizer(messages.map(toHistoryMessage), checkpoint);
  // A bare text has no token count, so the store estimates one when the summary is marked ready.
  const summary = typeof result === "string" ? { summary: result } : result;
  // An error from here or from the summarizer reaches summarizeStep, which marks the checkpoint as
  // failed.
  requireSummary(summary.summary);
  return summary;
}
