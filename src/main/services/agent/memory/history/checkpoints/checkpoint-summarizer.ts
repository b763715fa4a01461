import type { PlainRecord } from "../../../../../libs/parse-record.ts";
import type { AgentMessage } from "../../messages/agent-message.ts";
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

/** A summary without text would lose what it stands for. */
export async function summarizeForCheckpoint(
  summarizer: CheckpointSummarizer,
  messages: readonly HistoryMessage[],
  checkpoint: SummaryCheckpoint,
): Promise<CheckpointSummary> {
  const result = await summarizer(messages.map(toHistoryMessage), checkpoint);
  const summary = typeof result === "string" ? { summary: result } : result;
  if (!summary.summary.trim()) throw new Error("The model gave no summary");
  return summary;
}
