import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ConnectionActionPolicy } from "../../action-registry/gates/evaluate-connection-policy-gate.ts";
import { type MemoryConfig, MemoryConfigSchema } from "./agent-configuration.ts";

/** An agent as it is stored. */
export interface AgentRow {
  readonly id: string;
  readonly name: string;
  readonly description: string | null;
  /** Null for the default agent's model. */
  readonly model: string | null;
  /** That prompt takes the place of the instructions. */
  readonly system_prompt_id: string | null;
  readonly role_prompt_id: string | null;
  readonly instructions: string | null;
  /** JSON text of a list, as are the next two. */
  readonly tool_ids: string | null;
  readonly searchable_tool_ids: string | null;
  readonly workflow_ids: string | null;
  readonly context_window: number | null;
  readonly memory_config: MemoryConfig | null;
  /** JSON text. */
  readonly autonomy_memory: string | null;
  /** By action id, for an agent that is reached from outside. */
  readonly action_policies: ActionPolicies | null;
  readonly owner_id: string | null;
  readonly is_system: boolean;
  readonly is_default: boolean;
  readonly project_id: string | null;
  readonly vault_id: string | null;
  readonly icon: string | null;
  readonly created_at: number;
  readonly updated_at: number;
}

export type ActionPolicies = Readonly<Record<string, ConnectionActionPolicy>>;

export type StoredAgent = Readonly<Record<keyof AgentRow, string | number | null>>;

/** Of an agent without any settings of its own. */
export const UNSET_COLUMNS = {
  description: null,
  model: null,
  system_prompt_id: null,
  role_prompt_id: null,
  instructions: null,
  tool_ids: null,
  searchable_tool_ids: null,
  workflow_ids: null,
  context_window: null,
  memory_config: null,
  autonomy_memory: null,
  action_policies: null,
  owner_id: null,
  is_system: false,
  is_default: false,
  project_id: null,
  vault_id: null,
  icon: null,
} as const satisfies Partial<AgentRow>;

// What can't be read any more was set by the user to keep something in check.
const StoredPoliciesSchema: z.ZodType<ActionPolicies> = z.record(
  z.string(),
  z.enum(["allow", "confirm", "block"]).catch("block"),
);

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.storage");

export function toAgentRow(stored: StoredAgent): AgentRow {
  return {
    ...(stored as unknown as AgentRow),
    memory_config: parseColumn(stored, "memory_config", MemoryConfigSchema) ?? null,
    action_policies: parseColumn(stored, "action_policies", StoredPoliciesSchema) ?? null,
    is_system: stored.is_system === 1,
    is_default: stored.is_default === 1,
  };
}

/** The given columns alone, as the database takes them. An undefined one is not given. */
export function toStoredColumns(row: Partial<AgentRow>): Partial<StoredAgent> {
  const given = Object.entries(row).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given.map(([column, value]) => [column, toStoredValue(value)]));
}

function toStoredValue(value: AgentRow[keyof AgentRow]): string | number | null {
  if (typeof value === "boolean") return Number(value);
  return typeof value === "object" && value !== null ? JSON.stringify(value) : value;
}

/** Undefined for a column that is empty or damaged. */
export function parseColumn<Content>(
  row: Pick<AgentRow | StoredAgent, "id">,
  column: keyof AgentRow,
  schema: z.ZodType<Content>,
): Content | undefined {
  const text = (row as Partial<StoredAgent>)[column];
  if (typeof text !== "string" || text === "") return undefined;
  try {
    return schema.parse(JSON.parse(text));
  } catch (error) {
    logger.warn("A setting of an agent can't be read and is left out", {
      agentId: row.id,
      column,
      error: messageOf(error),
    });
    return undefined;
  }
}
