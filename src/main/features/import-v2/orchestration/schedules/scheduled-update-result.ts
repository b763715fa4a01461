import { z } from "zod";

export const ScheduledUpdateResultSchema = z.object({
  success: z.boolean(),
  importId: z.string().optional(),
  datastoreId: z.string().optional(),
  error: z.string().optional(),
});

export type ScheduledUpdateResult = z.infer<typeof ScheduledUpdateResultSchema>;

/** How long a run waits for its import, which may go on for hours. */
export const IMPORT_WAIT_MS = 300_000;
