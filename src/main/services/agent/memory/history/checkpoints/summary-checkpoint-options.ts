import type { PlainRecord } from "../../../../../libs/parse-record.ts";
import type { CheckpointSummarizer } from "./checkpoint-summarizer.ts";
import type { SummaryCheckpointStore } from "./summary-checkpoint-store.ts";

export interface SummaryCheckpointOptions {
  readonly store: SummaryCheckpointStore;
  /** Without one, the summaries that there are are used, and no new ones written. */
  readonly summarizer?: CheckpointSummarizer | undefined;
  readonly generator?: string;
  readonly generatorMetadata?: Readonly<PlainRecord>;
  /** How many messages must be left out before they get a summary. */
  readonly minimumTrimmedMessages?: number;
  readonly maxInjectedCheckpoints?: number;
  /** In tokens, for summaries; otherwise a share of the history's budget. */
  readonly checkpointBudget?: number;
  readonly checkpointBudgetRatio?: number;
  /** False has the history wait for every new summary. */
  readonly asyncGeneration?: boolean;
}
