import type { HistoryMessage } from "./checkpoints/checkpoint-summarizer.ts";
import type { SummaryCheckpoint } from "./checkpoints/summary-checkpoint.ts";

export interface CheckpointEntry {
  readonly checkpointId: string;
  readonly coveredMessageCount: number;
  /** What the summary takes of the budget. */
  readonly tokenEstimate: number;
}

export interface OmittedCheckpointEntry extends CheckpointEntry {
  readonly reason: "pending" | "failed" | "budget_exhausted";
}

/** What a model is sent of a conversation. */
export interface HydratedHistory {
  /** Summaries of what is left out, then the newest messages; the oldest first. */
  readonly messages: readonly HistoryMessage[];
  readonly selectedTokenEstimate: number;
  /** How many the conversation has. */
  readonly totalMessages: number;
  readonly summaryCheckpoints?: {
    readonly selected: readonly CheckpointEntry[];
    readonly omitted: readonly OmittedCheckpointEntry[];
  };
}

export function toCheckpointEntry(checkpoint: SummaryCheckpoint, tokenEstimate: number): CheckpointEntry {
  const { id: checkpointId, coveredMessageCount } = checkpoint;
  return { checkpointId, coveredMessageCount, tokenEstimate };
}
