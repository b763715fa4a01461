import { z } from "zod";
import { AutonomyMemorySchema } from "../../../database/context/autonomy-memory.ts";

export const DEFAULT_AGENT_ID = "system-default";

/** What drives an agent's turns: a model of ours, or a program such as a coding assistant. */
export const ExecutionTargetSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("internal_model") }),
  z.object({
    type: z.literal("external_runtime"),
    /** One of the user's configured programs. */
    instanceId: z.string().min(1),
    model: z.string().min(1).optional(),
  }),
]);

export type ExecutionTarget = z.infer<typeof ExecutionTargetSchema>;

export const INTERNAL_MODEL_TARGET: ExecutionTarget = { type: "internal_model" };

/** How much of earlier conversation an agent is given. */
export const MemoryConfigSchema = z.looseObject({
  /** How many of the latest messages. */
  lastMessages: z.int().nonnegative().optional(),
  tokenLimit: z.int().positive().optional(),
  semanticRecall: z.boolean().optional(),
  workingMemory: z.boolean().optional(),
});

export type MemoryConfig = z.infer<typeof MemoryConfigSchema>;

/** For agents without settings of their own. The token budget of a run limits the history further. */
export const DEFAULT_MEMORY_CONFIG: MemoryConfig = {
  lastMessages: 40,
  semanticRecall: false,
  workingMemory: false,
};

const Ids = z.array(z.string().min(1)).default([]);

export const AgentConfigurationSchema = z.object({
  id: z.string().min(1),
  name: z.string(),
  description: z.string().optional(),
  /** The agent's own part of the system prompt. */
  instructions: z.string(),
  /** "<provider>/<model>", or the model's id alone. */
  model: z.string().min(1),
  /** Whether that is the default agent's, for want of one of its own. */
  inheritsModel: z.boolean().optional(),
  /** Tools that are always at hand. */
  toolIds: Ids,
  /** Tools that the agent finds by searching. */
  searchableToolIds: Ids,
  workflowIds: Ids,
  /** In tokens: a window smaller than the model's own. */
  contextWindow: z.number().positive().optional(),
  memoryConfig: MemoryConfigSchema.optional(),
  /** Only reported, never enforced. */
  quotas: z
    .object({
      maxDailyCalls: z.number().nonnegative().optional(),
      maxDailyTokens: z.number().nonnegative().optional(),
    })
    .optional(),
  trustLevel: z.enum(["trusted", "sandboxed", "restricted"]).default("sandboxed"),
  /** Absent for a model of ours. */
  executionTarget: ExecutionTargetSchema.optional(),
  autonomyMemory: AutonomyMemorySchema.optional(),
  isSystem: z.boolean().default(false),
  isDefault: z.boolean().default(false),
  /** Epoch milliseconds, as is `updatedAt`. */
  createdAt: z.number(),
  updatedAt: z.number(),
  projectId: z.string().optional(),
  icon: z.string().optional(),
});

/** Under which name, with which model, tools and rights an assistant works. */
export type AgentConfiguration = z.infer<typeof AgentConfigurationSchema>;
