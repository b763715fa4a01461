import type { ExecutionContext } from "../context/execution-context.ts";
import type { AgentTrustLevel, VaultRecord } from "../context/execution-context-state.ts";
import { InMemoryContextPersistence } from "../context/in-memory-context-persistence.ts";
import {
  createAgentExecutionContext,
  createAppExecutionContext,
  createPluginExecutionContext,
  createUserExecutionContext,
} from "../context/permission-templates.ts";

const persistence = new InMemoryContextPersistence();
const bus = { publish: () => {} };

export function appContext(): ExecutionContext {
  return createAppExecutionContext(persistence, bus, {
    version: "1.0.0",
    environment: "development",
    appDataPath: "/data",
  });
}

export function userContext(...vaultIds: string[]): ExecutionContext {
  return createUserExecutionContext(persistence, bus, { userId: "user-1", vaults: vaultIds.map(vault) });
}

export function agentContext(trustLevel: AgentTrustLevel, ...vaultIds: string[]): ExecutionContext {
  return createAgentExecutionContext(persistence, bus, {
    agentId: "agent-1",
    agentName: "Archivist",
    trustLevel,
    ownerId: "user-1",
    ownerVaults: vaultIds.map(vault),
  });
}

export function pluginContext(): ExecutionContext {
  return createPluginExecutionContext(persistence, bus, {
    pluginId: "plugin-1",
    pluginName: "Mail import",
    allowedPaths: [],
  });
}

function vault(id: string): VaultRecord {
  return { id, name: id, path: `/vaults/${id}`, ownerId: "user-1", createdAt: 1, updatedAt: 1 };
}
