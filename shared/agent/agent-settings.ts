import { z } from "zod";

const Text = z.string().trim().min(1);
const ToolIds = z.array(Text);

/** What an agent reached from outside may do, by action id. Any other action is treated by how much harm it can do. */
const ActionPoliciesSchema = z.record(Text, z.enum(["allow", "confirm", "block"]));

/** An agent as its user sees and changes it. Null stands for what the default agent has. */
export interface AgentSettings {
  id: string;
  /** Those of projects and connections come and go with these. */
  kind: "default" | "project" | "connection" | "own";
  name: string;
  description: string | null;
  icon: string | null;
  model: string | null;
  instructions: string | null;
  toolIds: string[];
  searchableToolIds: string[];
  trustLevel: "trusted" | "sandboxed" | "restricted";
  actionPolicies: z.infer<typeof ActionPoliciesSchema> | null;
  /** What it may do without asking again, by action id. */
  standingApprovals: Record<string, { sideEffectClass: "write" | "destructive"; grantedAt: number }>;
  vaultId: string | null;
  projectId: string | null;
}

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
