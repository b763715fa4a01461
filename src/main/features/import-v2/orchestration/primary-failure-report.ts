import { summarizeMemoryTelemetry } from "../../../libs/import-memory-telemetry.ts";
import { readMemoryTelemetryFromError } from "../framework/memory-telemetry.ts";
import type { ActiveImport } from "./active-import.ts";
import { classifyWorkerFailure, type WorkerExecutionError } from "./worker-execution-error.ts";

const LONGEST_NAME_CHARS = 128;

/** What there is to say about why an import failed, for who looks into it. */
export function buildPrimaryFailureReport(
  { importId, input, currentStage }: ActiveImport,
  error: WorkerExecutionError,
  workerKind?: string,
) {
  const { lastStage } = error;
  const { datasourceName, datastoreId: datastoreGuid, metadata } = input;
  const datastoreId = metadata?.resolvedDatastoreNumericId;
  const telemetry = summarizeMemoryTelemetry(readMemoryTelemetryFromError(error));
  const lastCompletedStage = telemetry?.lastSnapshot?.stage;
  return {
    version: 1,
    kind: "primary-failure",
    category: error.failureCategory ?? classifyWorkerFailure(error) ?? "unknown",
    importId,
    datasourceName,
    ...(datastoreId !== undefined && { datastoreId }),
    ...(datastoreGuid && { datastoreGuid }),
    currentStage,
    failedStage: lastStage ?? currentStage,
    ...(lastCompletedStage && { lastCompletedStage }),
    ...(lastStage && { rawWorkerStage: lastStage.slice(0, LONGEST_NAME_CHARS) }),
    ...(workerKind && { workerKind: workerKind.slice(0, LONGEST_NAME_CHARS) }),
    ...(telemetry && { memoryTelemetry: telemetry }),
  };
}
