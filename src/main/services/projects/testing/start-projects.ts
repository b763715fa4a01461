import { DatabaseAPI } from "../../../database/database-api.ts";
import { initializeActorsDatabase } from "../../../database/initialize-actors-database.ts";
import { addUser } from "../../../database/testing/temp-actors-database.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { AgentService } from "../../agent/agent-service.ts";
import { AgentStorage } from "../../agent/agents/agent-storage.ts";
import type { ThreadWithScope } from "../../agent/memory/scope/list-threads-with-scope.ts";
import { ScopeEnforcer } from "../../agent/memory/scope/scope-enforcer.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import { startSubsystem } from "../../testing/start-subsystem.ts";
import { ProjectSubsystem } from "../project-subsystem.ts";

export const VAULT = "vault-1a";

/** For what is found in a thread, which may have to start first. */
export const PATIENCE = { timeout: 20_000 };

/** Starts the projects of a user with one vault. */
export async function startProjects() {
  const infrastructure = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeActorsDatabase(api);
  await initializeVaultDatabase(api, VAULT);
  addUser(api, "user-1", true);
  const vault = api.vault(VAULT);
  const contextService = { getActiveUserContext: async () => userContext(VAULT) };
  const actions = new ActionRegistry();
  const threads: ThreadWithScope[] = [];
  const forgottenAgents: string[] = [];
  const agents = {
    listThreadsByAgentForVault: async () => threads,
    removeProjectAgentById: async (agentId) => void forgottenAgents.push(agentId),
    deleteThreadsOfAgent: async () => void threads.splice(0),
  } satisfies Partial<AgentService>;
  const started = await startSubsystem(
    (eventBus) => new ProjectSubsystem(eventBus, { contextService, dbInfra: infrastructure }),
    {
      ContextInfra: { contextService, appContext: api.context },
      DatabaseInfra: infrastructure,
      ActionRegistry: actions,
      AgentService: agents,
    },
  );
  const { announce, eventBus, events, subsystem } = started;
  const ask = (channel: string, request: object) => started.ask(channel, { vaultId: VAULT, ...request });
  const service = subsystem.getService();
  return {
    actions,
    agents,
    announce,
    ask,
    eventBus,
    events,
    forgottenAgents,
    service,
    subsystem,
    threads,
    vault,
    agentStorage: new AgentStorage(api),
    /** Answers its id. */
    async addProject(name = "Garden") {
      const created = await service.createProject(VAULT, { name });
      if (!created.success) throw new Error(created.error);
      return created.project._id;
    },
    /** A datastore with blocks of these texts, in a datasource of its own unless one is named. */
    addDatastore(name: string, texts: readonly string[] = [], datasource?: number) {
      const source = datasource ?? addRow(vault, "datasource", { name: `${name} source` });
      const datastore = addRow(vault, "datastore", { name, status: "active", datasource: source });
      for (const content of texts) addRow(vault, "block", { source_uid: content, content, datastore });
      return datastore;
    },
  };
}

/** A conversation that has not begun, unless it is limited to a scope. */
export function toThread(id: string, scope?: ScopeParams): ThreadWithScope {
  return { id, title: `About ${id}`, scopeLock: scope ? ScopeEnforcer.createInitialLock(scope) : null };
}
