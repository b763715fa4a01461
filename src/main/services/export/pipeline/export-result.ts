import type { ExportStatistics } from "../../../../../shared/exports/export-statistics.ts";
import type { StageError, StageWarning } from "./stage-problems.ts";

export interface StageTiming {
  readonly stage: string;
  readonly startedAt: number;
  readonly completedAt: number;
  readonly durationMs: number;
}

/** How an export ended. `errors` of a successful one are those that it could go on after. */
export interface ExportResult {
  readonly success: boolean;
  readonly exportId: string;
  /** The folder in which the files lie. */
  readonly outputPath: string;
  readonly statistics: ExportStatistics;
  readonly timing: readonly StageTiming[];
  readonly errors: readonly StageError[];
  readonly warnings: readonly StageWarning[];
}
