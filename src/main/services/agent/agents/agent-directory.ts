/*
 * Lists, creates, changes and deletes stored agents on behalf of the active user, and translates
 * between database rows and the settings shown to that user. Changes to an existing agent first
 * pass through `#find`, which refuses rows of other users, and then through rules that depend on
 * the agent's kind, which is read from its id. After each write the agent is refreshed, in that
 * order, because the refresh works from what is stored.
 */
import { randomUUID } from "node:crypto";
import type { AgentChanges, AgentSettings, NewAgent } from "../../../../../shared/agent/agent-settings.ts";
import { isConnectionAgentId } from "../../../database/context/connection-agent-id.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { DEFAULT_AGENT_ID } from "./agent-configuration.ts";
import { type AgentRow, UNSET_COLUMNS } from "./agent-row.ts";
import { type AgentStorage, toIdsText } from "./agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";
import { inferTrustLevelFromRow } from "./infer-trust-level-from-row.ts";
import { readAgentLists } from "./read-agent-lists.ts";

export interface AgentDirectoryParts {
  readonly storage: AgentStorage;
  /**
   * With undefined, only agents without an owner can be reached.
   */
  readonly getActiveUserId: () => Promise<string | undefined>;
  /** Has the agent run as it is stored from now on. */
  readonly refreshAgent: (id: string) => Promise<void>;
}

/** The agents of the active user, for settings. */
export class AgentDirectory {
  readonly #parts: AgentDirectoryParts;

  constructor(parts: AgentDirectoryParts) {
    this.#parts = parts;
  }

  /** The default agent first, then the newest. */
  async list(): Promise<AgentSettings[]> {
    const { storage, getActiveUserId } = this.#parts;
    const defaultAgent = await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
    const userId = await getActiveUserId();
    // The default agent is taken out here because it is put in front below; otherwise it would
    // appear twice.
    const others = (await storage.listAgentsInReach()).filter(
      (row) => row.id !== DEFAULT_AGENT_ID && belongsTo(row, userId),
    );
    return [defaultAgent, ...others].map(toSettings);
  }

  async create(agent: NewAgent): Promise<AgentSettings> {
    const { storage, getActiveUserId, refreshAgent } = this.#parts;
    const now = Date.now();
    // Order matters: later entries win, so the given settings replace the unset columns, while
    // owner and times can't be overridden by them. Without an active user the owner is null, which
    // makes the agent everybody's.
    const row = await storage.createAgent({
      ...UNSET_COLUMNS,
      id: randomUUID(),
      name: agent.name,
      ...toColumns(agent),
      owner_id: (await getActiveUserId()) ?? null,
      created_at: now,
      updated_at: now,
    });
    await refreshAgent(row.id);
    return toSettings(row);
  }

  async update(id: string, changes: AgentChanges): Promise<AgentSettings> {
    const row = await this.#find(id);
    const kind = kindOf(id);
    // Null is refused as well, since undefined alone means that the policies stay as they are.
    if (changes.actionPolicies !== undefined && kind !== "connection") {
      throw new Error("Only agents of connections have rights of their own for each action.");
    }
    // For agents of projects and connections a null model means the default agent's; an agent of
    // kind "own" has no such source.
    if (changes.model === null && kind === "own") throw new Error("This agent needs a model.");
    const columns = toColumns(kind === "default" ? withoutInheritance(changes) : changes);
    const updated = await this.#parts.storage.updateAgent(id, columns);
    await this.#parts.refreshAgent(id);
    return toSettings(updated ?? row);
  }

  /** Its conversations stay, and can be given another agent. */
  async delete(id: string): Promise<void> {
    await this.#find(id);
    // The kind is checked after `#find`, so another user's agent is reported as not found,
    // whatever its kind.
    if (kindOf(id) !== "own") throw new Error("This agent can't be deleted by itself.");
    await this.#parts.storage.deleteAgent(id);
    await this.#parts.refreshAgent(id);
  }

  async #find(id: string): Promise<AgentRow> {
    const row = await this.#parts.storage.getAgent(id);
    // A missing row and another user's row give the same error, so the caller can't tell that the
    // id exists.
    if (!row || !belongsTo(row, await this.#parts.getActiveUserId()))
      throw new Error(`Agent not found: ${id}`);
    return row;
  }
}

function belongsTo({ owner_id: ownerId }: AgentRow, userId: string | undefined): boolean {
  // An agent without an owner belongs to everyone, even when no user is active.
  return ownerId === null || ownerId === userId;
}

function kindOf(id: string): AgentSettings["kind"] {
  if (id === DEFAULT_AGENT_ID) return "default";
  if (isConnectionAgentId(id)) return "connection";
  // "own" is what remains when no other pattern fits, as with the random UUIDs from `create`.
  return parseProjectAgentId(id) ? "project" : "own";
}

// The default agent has nobody to inherit from: it becomes again what it was at first.
function withoutInheritance(changes: AgentChanges): AgentChanges {
  const { model, instructions } = DEFAULT_SYSTEM_AGENT;
  // Only null is replaced: { model: null, icon: "feather" } becomes the original model with the
  // new icon, and instructions that weren't mentioned stay out of the update.
  return {
    ...changes,
    ...(changes.model === null && { model }),
    ...(changes.instructions === null && { instructions }),
  };
}

function toColumns({ toolIds, searchableToolIds, actionPolicies, ...own }: AgentChanges): Partial<AgentRow> {
  // Settings left undefined don't touch their column. An empty list is truthy and so clears the
  // tools, while policies are compared with undefined because null has to reach the column to
  // remove them.
  return {
    ...own,
    ...(toolIds && { tool_ids: toIdsText(toolIds) }),
    ...(searchableToolIds && { searchable_tool_ids: toIdsText(searchableToolIds) }),
    ...(actionPolicies !== undefined && { action_policies: actionPolicies }),
  };
}

function toSettings(row: AgentRow): AgentSettings {
  const { id, name, description, icon, model, instructions } = row;
  const { toolIds, searchableToolIds, autonomyMemory = {} } = readAgentLists(row);
  return {
    id,
    kind: kindOf(id),
    name,
    description,
    icon,
    model,
    instructions,
    toolIds,
    searchableToolIds,
    trustLevel: inferTrustLevelFromRow(row),
    actionPolicies: row.action_policies,
    standingApprovals: autonomyMemory,
    vaultId: row.vault_id,
    projectId: row.project_id,
  };
}
