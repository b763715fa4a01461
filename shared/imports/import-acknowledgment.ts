import type { ImportStatistics } from "./import-statistics.ts";

/** Whether an import was taken in. Its outcome comes as an event. */
export type ImportAcknowledgment =
  | {
      readonly accepted: true;
      /** That of the batch, when each file becomes a datastore of its own. */
      readonly importId: string;
      /** Of a batch, those of its files in their order. Null for one that was refused. */
      readonly importIds?: readonly (string | null)[];
      /** The same as `importId`. */
      readonly taskId: string;
      readonly message: string;
      readonly estimatedTime: number;
      /** Among those of its kind that wait, from 1. Given when the import has to wait. */
      readonly queuePosition?: number;
      readonly queueDepth?: number;
    }
  | {
      readonly accepted: false;
      readonly importId: string;
      readonly message: string;
      readonly errorCode?: string;
    };

/** What is known of an import that waits or runs. */
export interface ImportStatus {
  readonly importId: string;
  readonly stage: string;
  /** 0 to 100 of the stage. */
  readonly progress: number;
  readonly startedAt: number;
  readonly statistics: ImportStatistics | null;
  readonly priorityTier?: "manual" | "auto";
  /** Among all that wait, from 1. */
  readonly queuePosition?: number;
  /** Another import or a deletion is still writing to the vault. */
  readonly waitingOnGate?: true;
}

export interface ImportCancellation {
  readonly success: boolean;
  readonly message: string;
}
