import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { CheckpointSummarizer } from "./checkpoint-summarizer.ts";
import type { SummaryCheckpointStore } from "./summary-checkpoint-store.ts";

/** Already a single message can be long, and nothing may be lost with it. */
export const MINIMUM_TRIMMED_MESSAGES = 1;
/** How much of a history can be summaries. */
export const CHECKPOINT_BUDGET_RATIO = 0.3;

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
