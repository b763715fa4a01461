import type { CooperativeCancelSignal } from "../../../core/workers/cooperative-cancel-signal.ts";
import type { WorkerExecutionContext } from "../../../filesystem/worker/worker-execution-context.ts";
import type { ExportInput } from "./export-input.ts";
import type { ExportResult } from "./export-result.ts";

/** What the thread of an export is given. */
export interface ExportTask {
  readonly exportId: string;
  readonly correlationId: string;
  readonly input: ExportInput;
  /** Its `tempDir` is the export's own folder. */
  readonly executionContext: WorkerExecutionContext;
  readonly workingDatabasePath: string;
  readonly cancelSignal: CooperativeCancelSignal;
  readonly appVersion: string;
  readonly debug: boolean;
}

export interface ExportLogLine {
  readonly type: "log";
  readonly level: "debug" | "info" | "warn" | "error";
  readonly message: string;
  readonly error?: unknown;
  readonly attributes?: Record<string, unknown>;
}

/** What the thread tells the main part. The result comes last. */
export type ExportMessage =
  | { readonly type: "progress"; readonly percent: number; readonly message: string }
  | { readonly type: "result"; readonly result: ExportResult }
  | ExportLogLine;
