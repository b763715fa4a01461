import { z } from "zod";
import { createExportScheduleSchema } from "../../../../../shared/exports/export-schedules.ts";

export const LastExecutionSchema = z.object({
  exportId: z.string().optional(),
  timestamp: z.number(),
  success: z.boolean(),
  error: z.string().optional(),
});
export type LastExecution = z.infer<typeof LastExecutionSchema>;

/** What the scheduler keeps for an export that is made again and again. */
export const ExportScheduleActionInputSchema = z.object({
  version: z.number().default(1),
  createdAt: z.number().default(() => Date.now()),
  /** From which it exports. Schedules of earlier versions get theirs at a start. */
  vaultId: z.string().optional(),
  ...createExportScheduleSchema.pick({ exportConfig: true, mergeConfig: true }).shape,
  /** The `source_uid` of what was chosen: the vault's numbers hold only until it is built anew. */
  entryUids: z.array(z.string()).readonly().optional(),
  lastExecution: LastExecutionSchema.optional(),
});
export type ExportScheduleActionInput = z.input<typeof ExportScheduleActionInputSchema>;
