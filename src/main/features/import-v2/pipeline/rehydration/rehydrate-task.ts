import type { WorkerResultEnvelope } from "../../../../core/workers/worker-result.ts";
import type { WorkerExecutionContext } from "../../../../filesystem/worker/worker-execution-context.ts";

/** A datastore that is to get its blocks back from its newest event package. */
export interface RehydrateTaskData {
  readonly importId: string;
  readonly vaultId: string;
  /** The vault's data folder. */
  readonly vaultPath: string;
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly datasourceName: string;
  readonly datasourceId: number;
  readonly eventId: number;
  readonly csvPath: string;
  /** How much of the file is read, if not all. */
  readonly csvBytes?: number | undefined;
  readonly tempDbPath: string;
}

export interface RehydrateTask {
  readonly taskId: string;
  readonly poolType: "plugin";
  /** Its database is the new one of the vault. */
  readonly executionContext: WorkerExecutionContext;
  readonly data: RehydrateTaskData;
}

export interface RehydrateResult {
  readonly success: boolean;
  readonly datastoreGuid: string;
  readonly blockCount: number;
  readonly rootBlockCount: number;
  readonly wordCount: number;
  readonly charCount: number;
  readonly durationMs: number;
  readonly error?: { readonly message: string; readonly code: string; readonly stack?: string };
}

export type RehydrateEnvelope = WorkerResultEnvelope<RehydrateResult>;

/** What the thread tells meanwhile: how much of the datastore is done. */
export interface RehydrateProgress {
  readonly percent: number;
}
