/** How far a stage of an import has come. Times are milliseconds since the epoch. */
export interface StageStats {
  readonly stage: string;
  readonly startedAt: number | null;
  readonly completedAt: number | null;
  readonly rowsRead: number;
  readonly rowsWritten: number;
  readonly errorCount: number;
  readonly status: "pending" | "running" | "completed" | "failed";
}
