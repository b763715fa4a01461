import { NO_STATISTICS } from "./build-export-result.ts";
import type { ExportInput } from "./export-input.ts";
import type { ExportResult } from "./export-result.ts";

/** The result of an export that failed outside its stages. */
export function buildServiceFailure(
  exportId: string,
  { outputPath }: ExportInput,
  code: string,
  message: string,
): ExportResult {
  return {
    success: false,
    exportId,
    outputPath,
    statistics: NO_STATISTICS,
    timing: [],
    errors: [{ stage: "service", code, message, timestamp: Date.now(), recoverable: false }],
    warnings: [],
  };
}
