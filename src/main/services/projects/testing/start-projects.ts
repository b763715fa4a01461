import { onTestFinished } from "vitest";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import type { ServiceToken } from "../../../core/container/service-token.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { initializeActorsDatabase } from "../../../database/initialize-actors-database.ts";
import { addUser } from "../../../database/testing/temp-actors-database.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { FakeRequestHub } from "../../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { AgentService } from "../../agent/agent-service.ts";
import { AgentStorage } from "../../agent/agents/agent-storage.ts";
import type { ThreadWithScope } from "../../agent/memory/scope/list-threads-with-scope.ts";
import { ScopeEnforcer } from "../../agent/memory/scope/scope-enforcer.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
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
  bind(ServiceTokens.ContextInfra, { contextService, appContext: api.context });
  bind(ServiceTokens.DatabaseInfra, infrastructure);
  bind(ServiceTokens.ActionRegistry, actions);
  bind(ServiceTokens.AgentService, agents);

  const requests = new FakeRequestHub();
  providePlatformShell({ requests } as unknown as Shell);
  const eventBus = new CentralEventBus();
  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (/^(project|datagrid):/.test(type)) events.push([type, data as Record<string, unknown>]);
  });
  const subsystem = new ProjectSubsystem(eventBus, { contextService, dbInfra: infrastructure });
  await subsystem.initialize();
  onTestFinished(async () => {
    await subsystem.shutdown();
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });

  /** What the window gets: the answer's data, or its error. */
  const ask = async (channel: string, request: object) => {
    const answer = await requests.invoke(channel, { vaultId: VAULT, ...request });
    const { data, error } = answer as { data: unknown; error?: unknown };
    return error ?? data;
  };
  const service = subsystem.getService();
  return {
    actions,
    agents,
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

function bind(token: ServiceToken, service: object): void {
  DIContainer.getInstance().rebind(token, service as never, { type: "singleton" });
}
