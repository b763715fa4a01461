import { z } from "zod";

export const ScheduledUpdateResultSchema = z.object({
  success: z.boolean(),
  importId: z.string().optional(),
  datastoreId: z.string().optional(),
  error: z.string().optional(),
});

export type ScheduledUpdateResult = z.infer<typeof ScheduledUpdateResultSchema>;
