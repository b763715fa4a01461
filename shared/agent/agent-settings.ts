import { z } from "zod";

const Text = z.string().trim().min(1);
const ToolIds = z.array(Text);

/** What an agent reached from outside may do, by action id. Any other action is treated by how much harm it can do. */
export const ActionPoliciesSchema = z.record(Text, z.enum(["allow", "confirm", "block"]));

/** An agent as its user sees and changes it. Null stands for what the default agent has. */
export const AgentSettingsSchema = z.object({
  id: z.string(),
  /** Those of projects and connections come and go with these. */
  kind: z.enum(["default", "project", "connection", "own"]),
  name: z.string(),
  description: z.string().nullable(),
  icon: z.string().nullable(),
  model: z.string().nullable(),
  instructions: z.string().nullable(),
  toolIds: z.array(z.string()),
  searchableToolIds: z.array(z.string()),
  trustLevel: z.enum(["trusted", "sandboxed", "restricted"]),
  actionPolicies: ActionPoliciesSchema.nullable(),
  /** What it may do without asking again, by action id. */
  standingApprovals: z.record(
    z.string(),
    z.object({ sideEffectClass: z.enum(["write", "destructive"]), grantedAt: z.number() }),
  ),
  vaultId: z.string().nullable(),
  projectId: z.string().nullable(),
});
export type AgentSettings = z.infer<typeof AgentSettingsSchema>;

export const NewAgentSchema = z.object({
  name: Text,
  model: Text,
  instructions: z.string(),
  description: Text.nullable().optional(),
  icon: Text.nullable().optional(),
  toolIds: ToolIds.optional(),
  searchableToolIds: ToolIds.optional(),
});
export type NewAgent = z.infer<typeof NewAgentSchema>;

/** What is left out stays as it is. */
export const AgentChangesSchema = NewAgentSchema.extend({
  model: Text.nullable(),
  instructions: z.string().nullable(),
  /** For agents of connections alone. */
  actionPolicies: ActionPoliciesSchema.nullable(),
}).partial();
export type AgentChanges = z.infer<typeof AgentChangesSchema>;
