import type { NamedLogLevel } from "./named-log-level.ts";

/** What a worker thread logged, as it reaches the main part. */
export interface WorkerLogRecord {
  /** ISO 8601. */
  readonly timestamp: string;
  readonly level: NamedLogLevel;
  readonly message: string;
  readonly loggerName: string;
  readonly workerId?: string;
  readonly workerType?: string;
  readonly attributes?: Record<string, unknown>;
}
