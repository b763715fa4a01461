/*
 * Checks at run time that a log record has the shape of the shared renderer type, with a logger
 * name of 1 to 120 characters and optional attributes.
 */
import { z } from "zod";
import type { RendererLogRecord } from "../../../../shared/channels/logging.ts";
import { NAMED_LOG_LEVELS } from "../../../../shared/logging/named-log-level.ts";

export const RendererLogRecordSchema: z.ZodType<RendererLogRecord> = z.object({
  timestamp: z.number(),
  level: z.enum(NAMED_LOG_LEVELS),
  loggerName: z.string().min(1).max(120),
  message: z.string(),
  processType: z.literal("renderer"),
  attributes: z.record(z.string(), z.unknown()).optional(),
});
