/*
 * Describes what a worker hands back at the end of an import, with `success` telling the two
 * outcomes apart. Both name the temporary database and carry statistics, so a receiver can read
 * these before it looks at the outcome.
 */
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { WorkerResultEnvelope } from "../../../core/workers/worker-result.ts";
import type { ImportMemoryTelemetry } from "../../../libs/import-memory-telemetry.ts";
import type { ImportResult } from "./import-result.ts";

export type ImportWorkerSuccess = Pick<
  ImportResult,
  | "statistics"
  | "artifactsReady"
  | "eventSequence"
  | "eventPackagePath"
  | "memoryTelemetry"
  | "datastoreId"
  | "datastoreGuid"
> & { readonly success: true; readonly tempDbPath: string };

export interface ImportWorkerFailure {
  readonly success: false;
  /** All zero. */
  readonly statistics: ImportStatistics;
  readonly tempDbPath: string;
  readonly memoryTelemetry?: ImportMemoryTelemetry;
  /**
   * Plain fields in place of the error object, so code that receives them tells errors apart by
   * `code`, not by `instanceof`.
   */
  readonly error: {
    readonly message: string;
    /** An `ImportErrorCode` or the name of the error. */
    readonly code: string;
    /** Those of an `ImportError`. */
    readonly details?: Readonly<Record<string, unknown>>;
    readonly stack?: string;
  };
}

export type ImportWorkerResult = WorkerResultEnvelope<ImportWorkerSuccess | ImportWorkerFailure>;
