/*
 * Keeps agents as rows of the actors database and turns them into the configurations that agents
 * are built from. Reads run a query at once and convert each stored row with `toAgentRow`; writes
 * go through one private method, and those that return an agent read it back within the same
 * write. A row may lack a model, as those of projects and connections do at first, and must be
 * given one before `toConfiguration` accepts it. The default agent is created on demand and later
 * updated only where its settings are found outdated. Nothing is cached here, so a read after a
 * finished write sees the new row.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { AgentBindingImmutableError } from "../errors/agent-binding-errors.ts";
import { type AgentConfiguration, INTERNAL_MODEL_TARGET, type MemoryConfig } from "./agent-configuration.ts";
import { type AgentRow, type StoredAgent, toAgentRow, toStoredColumns, UNSET_COLUMNS } from "./agent-row.ts";
import { refreshInstructions } from "./default-system-prompt.ts";
import { findOutdatedSettings } from "./find-outdated-settings.ts";
import { inferTrustLevelFromRow } from "./infer-trust-level-from-row.ts";
import { readAgentLists } from "./read-agent-lists.ts";

/**
 * Conditions add up, and one that isn't given restricts nothing.
 */
export interface AgentFilter {
  readonly ownerId?: string;
  /**
   * False is the same as leaving it out: agents of both kinds are listed.
   */
  readonly systemOnly?: boolean;
  readonly vaultId?: string;
}

export interface NewProjectAgent {
  /** As `toProjectAgentId` gives it. */
  readonly id: string;
  readonly name: string;
  readonly vaultId: string;
  readonly projectId: number;
  readonly ownerId?: string | null;
}

export type NewConnectionAgent = Omit<NewProjectAgent, "projectId">;

/**
 * The columns that tie an agent to its project and vault. They are set on insertion and refused by
 * `updateAgent`.
 */
const BINDING_FIELDS = ["project_id", "vault_id"] as const;

/** Every agent's settings. Whoever changes a row has the registry forget the agent, which otherwise goes on as it was. */
export class AgentStorage {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.storage");
  readonly #database: DatabaseAPI;

  constructor(database: DatabaseAPI) {
    this.#database = database;
  }

  async createAgent(row: AgentRow): Promise<AgentRow> {
    const { id: agentId, name } = row;
    this.#logger.debug("Creating agent", { agentId, name });
    const created = await this.#insert(row);
    this.#logger.info("Agent created", { agentId });
    return created;
  }

  /**
   * The query itself is synchronous; being async turns a failure into a rejected promise.
   */
  async getAgent(id: string): Promise<AgentRow | null> {
    return findAgent(this.#actors(), id);
  }

  getProjectAgent(id: string): Promise<AgentRow | null> {
    return this.getAgent(id);
  }

  async getDefaultAgent(): Promise<AgentRow | null> {
    return this.#list("WHERE is_default = 1 LIMIT 1")[0] ?? null;
  }

  /**
   * The column holds text, so a number is converted first. A row that names its project only in
   * its id isn't found here.
   */
  async getAgentByProjectId(projectId: number | string, vaultId: string): Promise<AgentRow | null> {
    const rows = this.#list("WHERE project_id = ? AND vault_id = ? LIMIT 1", String(projectId), vaultId);
    return rows[0] ?? null;
  }

  /** The newest first, as in the lists below. */
  async listAgents({ ownerId, systemOnly = false, vaultId }: AgentFilter = {}): Promise<AgentRow[]> {
    // A null parameter makes its own condition true. With only vault "v1" given, the owner
    // condition falls away, and `NOT 0` lets through agents that aren't the system's as well.
    return this.#list(
      `WHERE (:ownerId IS NULL OR owner_id = :ownerId) AND (:vaultId IS NULL OR vault_id = :vaultId)
         AND (is_system = 1 OR NOT :systemOnly)
       ORDER BY created_at DESC`,
      { ownerId: ownerId ?? null, vaultId: vaultId ?? null, systemOnly: Number(systemOnly) },
    );
  }

  /** Leaves out those of vaults that aren't there. A vault that comes back brings its agents. */
  async listAgentsInReach(): Promise<AgentRow[]> {
    // Agents without a vault, such as the default one, are in reach too.
    return this.#list(
      "WHERE vault_id IS NULL OR vault_id IN (SELECT id FROM vaults) ORDER BY created_at DESC",
    );
  }

  /** Some older rows tell their project in the id alone. */
  async listAgentsWithProjectBinding(): Promise<AgentRow[]> {
    return this.#list("WHERE project_id IS NOT NULL OR id GLOB 'project:*' ORDER BY created_at DESC");
  }

  async listProjectAgentsForVault(vaultId: string): Promise<AgentRow[]> {
    if (vaultId === "") return [];
    // The beginning is compared as plain text, so a character in the vault id can't act as a
    // wildcard. The colon at the end matters: "project:v1:" fits "project:v1:8" but not
    // "project:v10:1".
    return this.#list("WHERE substr(id, 1, length(:prefix)) = :prefix ORDER BY created_at DESC", {
      prefix: `project:${vaultId}:`,
    });
  }

  /**
   * The model stays null, so the row can't be converted until a caller has put in the one to
   * inherit.
   */
  insertProjectAgent({ id, name, vaultId, projectId, ownerId = null }: NewProjectAgent): Promise<AgentRow> {
    const binding = { project_id: String(projectId), vault_id: vaultId, owner_id: ownerId };
    return this.#insert({ ...UNSET_COLUMNS, ...createdNow(), id, name, ...binding });
  }

  /**
   * Sets the vault but no project, which leaves the agent out of the lists of project agents.
   */
  insertConnectionAgent({ id, name, vaultId, ownerId = null }: NewConnectionAgent): Promise<AgentRow> {
    const binding = { vault_id: vaultId, owner_id: ownerId };
    return this.#insert({ ...UNSET_COLUMNS, ...createdNow(), id, name, ...binding });
  }

  /** Null for an unknown agent. A thread keeps its agent for good, so none moves to another project or vault. */
  async updateAgent(id: string, updates: Partial<AgentRow>): Promise<AgentRow | null> {
    // Looks for the key, not the value, and does so before the database is touched. Even an update
    // to the same vault is refused, so a whole row can't be passed back in.
    for (const field of BINDING_FIELDS) {
      if (Object.hasOwn(updates, field)) throw new AgentBindingImmutableError(id, field);
    }
    this.#logger.debug("Updating agent", { agentId: id, updates: Object.keys(updates) });
    const updated = await this.#write((actors) => {
      // The time comes last, so a caller can't set it, and there is at least one column to write.
      // Undefined values are dropped, whereas null clears a column.
      const columns = toStoredColumns({ ...updates, updated_at: Date.now() });
      actors.run(actors.compose.updateTable("agents").set(columns).where("id", "=", id));
      // For an unknown id the update changes no row and this finds none, which gives the null.
      return findAgent(actors, id);
    });
    if (updated) this.#logger.info("Agent updated", { agentId: id });
    return updated;
  }

  /**
   * Replaces the stored configuration as a whole; nothing is merged.
   */
  updateMemoryConfig(id: string, memoryConfig: MemoryConfig): Promise<AgentRow | null> {
    return this.updateAgent(id, { memory_config: memoryConfig });
  }

  async deleteAgent(id: string): Promise<boolean> {
    this.#logger.debug("Deleting agent", { agentId: id });
    // False if there was no such row, so deleting twice does no harm.
    const isDeleted = await this.#write(
      (actors) => actors.run("DELETE FROM agents WHERE id = ?", id).changes > 0,
    );
    if (isDeleted) this.#logger.info("Agent deleted", { agentId: id });
    return isDeleted;
  }

  /** Throws for an unknown agent; the default then stays as it is. */
  async setDefaultAgent(id: string): Promise<void> {
    this.#logger.debug("Setting default agent", { agentId: id });
    await this.#write((actors) => {
      const now = Date.now();
      // The old mark has to go first: done afterwards, this would also clear the new one. An agent
      // that is the default already loses its mark and gets it back.
      actors.run("UPDATE agents SET is_default = 0, updated_at = ? WHERE is_default = 1", now);
      const { changes } = actors.run(
        "UPDATE agents SET is_default = 1, updated_at = ? WHERE id = ?",
        now,
        id,
      );
      // Thrown inside the write, so that clearing the old default isn't kept either.
      if (changes === 0) throw new Error(`Agent not found: ${id}`);
    });
    this.#logger.info("Default agent set", { agentId: id });
  }

  async toConfiguration(row: AgentRow): Promise<AgentConfiguration> {
    // A configuration needs a model, and this method doesn't look up the default agent's. Callers
    // fill it in on the row beforehand.
    if (row.model === null) {
      throw new Error(
        `AgentStorage.toConfiguration: agent '${row.id}' has NULL model; caller must resolve inheritance before converting to AgentConfiguration`,
      );
    }
    // Settings that aren't there are left out as keys instead of being undefined. An empty
    // description or a context window of 0 counts as not set, while project and icon are left out
    // only when null. Owner, vault and action policies aren't carried over; whoever needs them
    // reads the row.
    return {
      id: row.id,
      name: row.name,
      ...(row.description && { description: row.description }),
      instructions: await this.#instructionsOf(row),
      model: row.model,
      ...readAgentLists(row),
      ...(row.context_window && { contextWindow: row.context_window }),
      ...(row.memory_config && { memoryConfig: row.memory_config }),
      trustLevel: inferTrustLevelFromRow(row),
      executionTarget: INTERNAL_MODEL_TARGET,
      isSystem: row.is_system,
      isDefault: row.is_default,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      ...(row.project_id !== null && { projectId: row.project_id }),
      ...(row.icon !== null && { icon: row.icon }),
    };
  }

  /**
   * Columns that aren't named here keep their unset value, among them project, vault, icon,
   * prompts and grants. An empty description, an empty list and a context window of 0 all become
   * null.
   */
  fromConfiguration(config: AgentConfiguration, ownerId: string | null = null): AgentRow {
    return {
      ...UNSET_COLUMNS,
      id: config.id,
      name: config.name,
      description: config.description || null,
      instructions: config.instructions,
      model: config.model,
      tool_ids: toIdsText(config.toolIds),
      searchable_tool_ids: toIdsText(config.searchableToolIds),
      workflow_ids: toIdsText(config.workflowIds),
      context_window: config.contextWindow || null,
      memory_config: config.memoryConfig ?? null,
      owner_id: ownerId,
      is_system: config.isSystem ?? false,
      is_default: config.isDefault ?? false,
      created_at: config.createdAt ?? Date.now(),
      updated_at: config.updatedAt ?? Date.now(),
    };
  }

  /**
   * An unknown prompt and a failed read both give null, so an agent can still be converted with
   * its own instructions. Only the failure is logged as an error.
   */
  async loadPrompt(promptId: string): Promise<{ readonly content: string } | null> {
    try {
      return (
        this.#actors().get<{ content: string }>("SELECT content FROM prompts WHERE id = ?", promptId) ?? null
      );
    } catch (error) {
      this.#logger.error("Failed to load prompt", { promptId, error: messageOf(error) });
      return null;
    }
  }

  /** Creates the default agent, or brings what the application maintains of it up to date. */
  async ensureDefaultAgentExists(defaultConfig: AgentConfiguration): Promise<AgentRow> {
    const agentId = defaultConfig.id;
    // Looking first spares the usual start a write. Since another caller may insert the row after
    // this, the write below looks once more.
    const stored = await this.getAgent(agentId);
    if (!stored) {
      this.#logger.info("Creating system default agent", { agentId });
      const row = this.fromConfiguration(defaultConfig);
      // At the first start, several ask for it at once.
      return this.#write((actors) => findAgent(actors, agentId) ?? insertAgent(actors, row));
    }
    // Each finding brings a message, its details and the columns to change.
    const outdated = findOutdatedSettings(stored, defaultConfig);
    if (outdated.length === 0) return stored;
    for (const { message, details } of outdated) this.#logger.info(message, { agentId, ...details });
    // All findings go into one update, so the row is never stored half refreshed. If two name the
    // same column, the later one wins.
    const updates = Object.assign({}, ...outdated.map(({ update }) => update));
    // The row may have been deleted in the meantime; the caller then gets it as it was read above.
    return (await this.updateAgent(agentId, updates)) ?? stored;
  }

  /** Whoever made an agent from the default one's instructions gets what is new in these as well. */
  async refreshCopiedInstructions(): Promise<void> {
    // Covers each agent with instructions, the default one included. The list is read in full
    // before the first update.
    for (const { id, instructions } of this.#list("WHERE instructions IS NOT NULL")) {
      const refreshed = refreshInstructions(instructions!);
      // Unchanged texts aren't written, which keeps their time of update as it is.
      if (refreshed !== instructions) await this.updateAgent(id, { instructions: refreshed });
    }
  }

  async #instructionsOf({
    id: agentId,
    instructions,
    system_prompt_id: promptId,
  }: AgentRow): Promise<string> {
    const prompt = promptId === null ? undefined : await this.loadPrompt(promptId);
    // Empty content is treated like a missing prompt: with content "" and instructions "Own", the
    // agent gets "Own" and the warning below is logged.
    if (prompt?.content) return prompt.content;
    if (promptId !== null) {
      const message = "system_prompt_id set but prompt not found, falling back to inline";
      this.#logger.warn(message, { agentId, promptId });
    }
    return instructions ?? "";
  }

  #insert(row: AgentRow): Promise<AgentRow> {
    return this.#write((actors) => insertAgent(actors, row));
  }

  /**
   * The conditions become part of the SQL as they stand, so they must be fixed text; values belong
   * in the parameters.
   */
  #list(conditions: string, ...parameters: unknown[]): AgentRow[] {
    return this.#actors()
      .all<StoredAgent>(`SELECT * FROM agents ${conditions}`, ...parameters)
      .map(toAgentRow);
  }

  /**
   * All changes go through here. The callbacks are synchronous, so a check and the insertion that
   * depends on it run without another call of this process in between.
   */
  #write<Result>(write: (actors: QueryConnection) => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#actors(), write);
  }

  /**
   * Asked for at each use instead of being kept in a field.
   */
  #actors(): QueryConnection {
    return this.#database.get("actors.db");
  }
}

/**
 * Takes the connection as a parameter so that it also works within a write, where it sees what
 * that write has just changed.
 */
function findAgent(actors: QueryConnection, id: string): AgentRow | null {
  const stored = actors.get<StoredAgent>("SELECT * FROM agents WHERE id = ?", id);
  return stored ? toAgentRow(stored) : null;
}

function insertAgent(actors: QueryConnection, row: AgentRow): AgentRow {
  actors.run(actors.compose.insertInto("agents").values(toStoredColumns(row)));
  // Reading back gives the row as later reads will see it, with its JSON columns parsed. It was
  // inserted under this id just before, so it is there.
  return findAgent(actors, row.id)!;
}

function createdNow(): Pick<AgentRow, "created_at" | "updated_at"> {
  // Read once, so that a new row has the same time in both columns.
  const now = Date.now();
  return { created_at: now, updated_at: now };
}

/**
 * An empty list and a missing one both become null, and the difference is lost: `[]` gives null,
 * `["notes"]` gives the text `["notes"]`.
 */
export function toIdsText(ids: readonly string[] | undefined): string | null {
  return ids?.length ? JSON.stringify(ids) : null;
}
