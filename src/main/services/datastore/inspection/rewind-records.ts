import { z } from "zod";
import { OfDatastoreGuidSchema } from "./inspection-records.ts";

export const RewindRequestSchema = OfDatastoreGuidSchema.extend({
  targetSequence: z.int().describe("The event whose state comes back"),
  confirm: z
    .object({ acknowledgeMassDeletion: z.boolean() })
    .optional()
    .describe("Needed when the rewind would remove most of the datastore"),
});
export type RewindRequest = z.infer<typeof RewindRequestSchema>;

export const RewindWishSchema = RewindRequestSchema.extend({
  /** Schedules that would take out again what comes back. They go on if the rewind comes to nothing. */
  tasksToPause: z.array(z.string()).readonly().optional(),
  /** Schedules that were paused when the datastore left the wanted state. They go on once it is back. */
  tasksToContinue: z.array(z.string()).readonly().optional(),
});
/** What people ask for in the window. */
export type RewindWish = z.infer<typeof RewindWishSchema>;

export const RewindAnswerSchema = z.discriminatedUnion("status", [
  z.object({
    status: z.literal("completed"),
    success: z.literal(true),
    newEventSequence: z.int(),
    targetSequence: z.int(),
    sourceTipSequence: z.int(),
    blocksDeleted: z.int(),
    cascadeDeletedBlocks: z.int(),
    resourcesCarriedForward: z.int(),
    /** Those of the schedules that were to go on. */
    continuedTasks: z.array(z.string()).optional(),
  }),
  z.object({
    status: z.literal("confirmation-required"),
    success: z.literal(false),
    targetSequence: z.int(),
    sourceTipSequence: z.int(),
    cascadeInclusiveCount: z.int(),
    previousCount: z.int(),
    reason: z.string(),
  }),
  z.object({
    status: z.literal("error"),
    success: z.literal(false),
    error: z.string(),
    errorCode: z.string(),
  }),
]);
export type RewindAnswer = z.infer<typeof RewindAnswerSchema>;
