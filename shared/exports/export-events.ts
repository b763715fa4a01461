import type { ExportStatistics } from "./export-statistics.ts";

interface OfExport {
  readonly exportId: string;
  readonly timestamp: number;
}

export interface ExportStarted extends OfExport {
  readonly vaultId: string;
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  /** Only some of its entries were chosen. */
  readonly isPartial: boolean;
  readonly targetFormat: string;
  readonly outputPath: string;
}

export interface ExportProgress extends OfExport {
  readonly stage: string;
  /** From 0 to 100. */
  readonly percent: number;
  readonly message: string;
}

export interface ExportCompleted extends OfExport {
  readonly statistics: ExportStatistics;
  /** The new folder in which the files lie. */
  readonly outputPath: string;
  readonly durationMs: number;
  readonly datastoreName: string;
  /** What went wrong although the export went on: the first few messages. */
  readonly problems: readonly string[];
}

/** The code of the problem with which an export ends that somebody has cancelled. */
export const EXPORT_CANCELLED = "CANCELLED";

export interface ExportProblem {
  readonly code: string;
  readonly message: string;
  readonly recoverable: boolean;
  readonly stage?: string;
}

export interface ExportFailed extends OfExport {
  readonly error: ExportProblem;
  readonly stage: string;
  readonly durationMs: number;
}

export interface ExportCancelled extends OfExport {
  readonly reason: string;
  readonly stage: string;
}
