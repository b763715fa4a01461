import { z } from "zod";

/** An agent's always-allow approval grants by action id. Without a grant, every approval-gated action asks. */
export const AutonomyMemorySchema = z.record(
  z.string(),
  z.object({ sideEffectClass: z.enum(["write", "destructive"]), grantedAt: z.number() }),
);

export type AutonomyMemory = z.infer<typeof AutonomyMemorySchema>;
