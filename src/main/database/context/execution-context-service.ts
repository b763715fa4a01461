/*
 * Looks up users and their vaults in actors.db and turns the rows into execution contexts for
 * users, agents and plugins. Each request queries again, so a context shows the rows as they were
 * at that moment and does not follow later changes. The queries themselves run under the
 * application context handed to the constructor. That context is registered with the manager here,
 * while the contexts made on request are returned without being registered.
 */
import { DatabaseAPI } from "../database-api.ts";
import type { DatabaseInfrastructure } from "../database-infrastructure.ts";
import type { AutonomyMemory } from "./autonomy-memory.ts";
import { ContextManager } from "./context-manager.ts";
import type { ContextPersistence } from "./context-persistence.ts";
import type { DatastoreScope } from "./datastore-scope.ts";
import type { ContextEventBus, ExecutionContext } from "./execution-context.ts";
import type { AgentTrustLevel, VaultRecord } from "./execution-context-state.ts";
import {
  createAgentExecutionContext,
  createPluginExecutionContext,
  createUserExecutionContext,
} from "./permission-templates.ts";

export interface ExecutionContextServiceParts {
  readonly database: DatabaseInfrastructure;
  readonly persistence: ContextPersistence;
  readonly eventBus: ContextEventBus;
  readonly appContext: ExecutionContext;
}

/** Makes a fresh context for whoever is about to act, from the users and vaults as they are now. */
export class ExecutionContextService {
  readonly #database: DatabaseAPI;
  readonly #persistence: ContextPersistence;
  readonly #eventBus: ContextEventBus;
  readonly #manager = new ContextManager();

  constructor({ database, persistence, eventBus, appContext }: ExecutionContextServiceParts) {
    // The database is opened in the name of the application, since no user is known before the
    // first query has run.
    this.#database = new DatabaseAPI(appContext, database);
    this.#persistence = persistence;
    this.#eventBus = eventBus;
    this.#manager.register(appContext, "app");
  }

  /** A preferred vault that is not the user's own is passed over for the user's first vault. */
  async getActiveUserContext(preferredActiveVaultId?: string): Promise<ExecutionContext> {
    const user = this.#actors().get<{ id: string }>("SELECT id FROM users WHERE active = 1 LIMIT 1");
    if (!user) {
      throw new Error(
        "No active user found in actors.db. This indicates a critical bootstrap failure. Bootstrap should have created an active user during first launch.",
      );
    }
    return this.#userContext(user.id, preferredActiveVaultId);
  }

  /** Acts for any user at all: only for administration and flows that were explicitly authorised. */
  async getUserContext(userId: string): Promise<ExecutionContext> {
    // Without this check an unknown id would simply find no vaults and still get a context of its
    // own.
    if (!this.#actors().get("SELECT id FROM users WHERE id = ?", userId)) {
      throw new Error(`User not found: ${userId}`);
    }
    return this.#userContext(userId);
  }

  async getAgentContext(
    agentId: string,
    agentName: string,
    trustLevel: AgentTrustLevel,
    ownerId: string,
    activeVaultId?: string,
    datastoreScope?: DatastoreScope,
    autonomyMemory?: AutonomyMemory,
  ): Promise<ExecutionContext> {
    // The active vault id is passed on as it came, and one that the owner does not have leaves the
    // agent without an active vault. The scope and the autonomy memory are optional and go through
    // unchanged.
    return createAgentExecutionContext(this.#persistence, this.#eventBus, {
      agentId,
      agentName,
      trustLevel,
      ownerId,
      ownerVaults: this.#vaultsOf(ownerId),
      activeVaultId,
      datastoreScope,
      autonomyMemory,
    });
  }

  /** Without a list of allowed paths the plugin may read every vault of its owner. */
  async getPluginContext(
    pluginId: string,
    pluginName: string,
    version: string,
    ownerId: string,
    allowedPaths?: readonly string[],
  ): Promise<ExecutionContext> {
    return createPluginExecutionContext(this.#persistence, this.#eventBus, {
      pluginId,
      pluginName,
      version,
      allowedPaths: allowedPaths ?? this.#vaultsOf(ownerId).map(({ id }) => `vault://${id}`),
    });
  }

  getManager(): ContextManager {
    return this.#manager;
  }

  async dispose(): Promise<void> {
    await this.#manager.disposeAll();
  }

  /**
   * Does not check that the user exists; both callers have done so before.
   */
  #userContext(userId: string, activeVaultId?: string): ExecutionContext {
    const vaults = this.#vaultsOf(userId);
    return createUserExecutionContext(this.#persistence, this.#eventBus, { userId, vaults, activeVaultId });
  }

  /**
   * The order matters: the first row is the vault a user falls back to, so sorting by rowid keeps
   * that choice stable. The aliases turn the column names into the keys of VaultRecord.
   */
  #vaultsOf(ownerId: string): VaultRecord[] {
    return this.#actors().all<VaultRecord>(
      `SELECT id, name, path, owner_id AS ownerId, created_at AS createdAt, updated_at AS updatedAt
       FROM vaults WHERE owner_id = ? ORDER BY rowid`,
      ownerId,
    );
  }

  #actors() {
    return this.#database.get("actors.db");
  }
}
