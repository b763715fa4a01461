import { z } from "zod";
import { NAMED_LOG_LEVELS } from "./log-level.ts";

/** What a worker thread logged, as it reaches the main part. */
export const WorkerLogRecordSchema = z.object({
  /** ISO 8601. */
  timestamp: z.string(),
  level: z.enum(NAMED_LOG_LEVELS),
  message: z.string(),
  loggerName: z.string(),
  workerId: z.string().optional(),
  workerType: z.string().optional(),
  attributes: z.record(z.string(), z.unknown()).optional(),
});

export type WorkerLogRecord = z.infer<typeof WorkerLogRecordSchema>;
