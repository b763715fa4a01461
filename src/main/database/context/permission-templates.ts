/*
 * Turns the identity of a user, an agent, a plugin or the application into the full starting state
 * of an ExecutionContext. The user and agent factories settle the list of vaults first and derive
 * paths, data rights and the active vault from it, so these agree with each other. newSession
 * supplies fresh ids and runtime data and is spread first, so that a factory can replace parts of
 * it. The rights are fixed at this point from the identity alone; nothing is looked up besides the
 * default data folder.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { AutonomyMemory } from "./autonomy-memory.ts";
import type { ContextPersistence } from "./context-persistence.ts";
import type { DatastoreScope } from "./datastore-scope.ts";
import { getDefaultDataDirectory } from "./default-data-directory.ts";
import { type ContextEventBus, ExecutionContext } from "./execution-context.ts";
import {
  type ActionTier,
  type AgentTrustLevel,
  DEFAULT_COST_PREVIEW_THRESHOLD_USD,
  type ExecutionContextState,
  type VaultRecord,
} from "./execution-context-state.ts";
import { parseProjectAgentId } from "./project-agent-id.ts";

const MB = 1024 ** 2;
const GB = 1024 ** 3;
/**
 * Finite, unlike Infinity, so a limit stays an ordinary integer in comparisons and survives JSON,
 * which turns Infinity into null.
 */
const UNLIMITED = Number.MAX_SAFE_INTEGER;
const ALL_PROVIDERS = ["openai", "anthropic", "gemini"];
/**
 * Shared by restricted agents and plugins. Their provider lists are empty as well, so two separate
 * settings rule out model calls.
 */
const NO_MODEL_CALLS = { maxCallsPerDay: 0, maxTokensPerCall: 0, maxConcurrentCalls: 0 };

export interface UserIdentity {
  readonly userId: string;
  /** In the order in which they were read: the first is the default. */
  readonly vaults: readonly VaultRecord[];
  /**
   * An id that is not among the vaults is no error: the first vault is used instead.
   */
  readonly activeVaultId?: string;
  readonly tier?: ActionTier;
}

export function createUserExecutionContext(
  persistence: ContextPersistence,
  eventBus: ContextEventBus,
  { userId, vaults, activeVaultId, tier = "free" }: UserIdentity,
): ExecutionContext {
  // With vaults 1, 2 and 3, asking for "vault-2" gives the second; asking for "vault-9" or for
  // nothing gives the first. An empty list gives undefined, which the environment below has to
  // cope with.
  const activeVault = vaults.find((vault) => vault.id === activeVaultId) ?? vaults[0];
  const appDataPath = getDefaultDataDirectory();
  const vaultRoots = vaults.map(({ id }) => vaultRoot(id));
  return new ExecutionContext(persistence, eventBus, {
    ...newSession(),
    type: "user",
    actorId: userId,
    tier,
    environment: {
      vaults,
      activeVaultId: activeVault?.id,
      appDataPath,
      workingDirectory: activeVault?.path ?? appDataPath,
    },
    capabilities: {
      filesystem: {
        permissions: { readable: [...vaultRoots, "app://"], writable: vaultRoots, deletable: vaultRoots },
        quotas: { maxFileSize: 500 * MB, maxTotalSize: 10 * GB, maxOperationsPerMinute: 1000 },
      },
      llm: {
        providers: ALL_PROVIDERS,
        quotas: { maxCallsPerDay: 1000, maxTokensPerCall: 100_000, maxConcurrentCalls: 5 },
      },
      commands: { allowedCommands: ["*"] },
      network: { allowedDomains: ["*"] },
      data: { allowedVaults: vaults.map(({ id }) => id), canCreateVaults: true, canDeleteVaults: true },
    },
  });
}

export interface AgentIdentity {
  /**
   * Also decides the vault: "project:vault-2:7" ties the agent to vault-2, whatever its trust
   * level.
   */
  readonly agentId: string;
  readonly agentName: string;
  readonly trustLevel: AgentTrustLevel;
  readonly ownerId: string;
  /**
   * The order matters, because an agent that is neither trusted nor of a project gets the first
   * vault alone.
   */
  readonly ownerVaults: readonly VaultRecord[];
  /**
   * Must be one of the vaults left to the agent after narrowing; otherwise no vault is active.
   */
  readonly activeVaultId?: string;
  readonly datastoreScope?: DatastoreScope;
  readonly tier?: ActionTier;
  readonly autonomyMemory?: AutonomyMemory;
}

/**
 * The satisfies clause makes the compiler demand an entry for each trust level, so a new level
 * cannot be added without deciding its model access here.
 */
const AGENT_MODEL_ACCESS = {
  trusted: {
    providers: ["openai"],
    quotas: { maxCallsPerDay: 100, maxTokensPerCall: 4000, maxConcurrentCalls: 2 },
  },
  sandboxed: {
    providers: ["openai"],
    quotas: { maxCallsPerDay: 20, maxTokensPerCall: 1000, maxConcurrentCalls: 1 },
  },
  restricted: { providers: [], quotas: NO_MODEL_CALLS },
} satisfies Record<AgentTrustLevel, ExecutionContextState["capabilities"]["llm"]>;

/**
 * Narrows the owner's vaults before anything else, as the environment, the readable paths and the
 * data rights are all derived from the result. Passing ownerVaults on in any of these places would
 * undo the narrowing there.
 */
export function createAgentExecutionContext(
  persistence: ContextPersistence,
  eventBus: ContextEventBus,
  identity: AgentIdentity,
): ExecutionContext {
  const { agentId, agentName, trustLevel, ownerId, tier = "free", autonomyMemory } = identity;
  const vaults = vaultsOfAgent(identity);
  const appDataPath = getDefaultDataDirectory();
  const home = `app://agents/${agentId}`;
  // Used for both writing and deleting. A restricted agent can still read its own folder but gets
  // neither of the two.
  const ownFiles = trustLevel === "restricted" ? [] : [home];
  const now = Date.now();
  // Trust widens reading only: a trusted agent also reads the roots of its vaults, but at no level
  // do the file permissions let it write there. The home folder is a virtual path, whereas the
  // working directory is the matching folder on disk.
  return new ExecutionContext(persistence, eventBus, {
    ...newSession(),
    type: "agent",
    actorId: agentId,
    tier,
    autonomyMemory,
    environment: {
      vaults,
      activeVaultId: activeVaultOfAgent(vaults, identity.activeVaultId),
      appDataPath,
      workingDirectory: join(appDataPath, "agents", agentId),
      env: { AGENT_NAME: agentName, AGENT_ID: agentId },
    },
    capabilities: {
      filesystem: {
        permissions: {
          readable: trustLevel === "trusted" ? [...vaults.map(({ id }) => vaultRoot(id)), home] : [home],
          writable: ownFiles,
          deletable: ownFiles,
        },
        quotas: { maxFileSize: 10 * MB, maxTotalSize: 200 * MB, maxOperationsPerMinute: 100 },
      },
      llm: AGENT_MODEL_ACCESS[trustLevel],
      commands: { allowedCommands: ["search", "summarize"] },
      network: { allowedDomains: [] },
      data: {
        allowedVaults: vaults.map(({ id }) => id),
        canCreateVaults: false,
        canDeleteVaults: false,
        datastoreScope: identity.datastoreScope,
      },
    },
    agent: { name: agentName, trustLevel, parentUserId: ownerId, createdAt: now, lastActiveAt: now },
  });
}

/**
 * A project id outweighs the trust level. For "project:vault-2:7" the result is vault-2 if the
 * owner has it. Other agents get all vaults when trusted, else the first; slicing an empty list
 * gives an empty list.
 */
function vaultsOfAgent({ agentId, trustLevel, ownerVaults }: AgentIdentity): readonly VaultRecord[] {
  const project = parseProjectAgentId(agentId);
  // When the owner lacks the project's vault the list is empty. It must not fall through to the
  // next line, which would hand out a vault of another project.
  if (project) return ownerVaults.filter(({ id }) => id === project.vaultId);
  return trustLevel === "trusted" ? ownerVaults : ownerVaults.slice(0, 1);
}

// A refused vault leaves none active: work on a vault then fails instead of reaching another one.
function activeVaultOfAgent(vaults: readonly VaultRecord[], requestedId?: string): string | undefined {
  // Expects the narrowed list, not the owner's. A sandboxed agent left with vault-1 gets vault-1
  // when it asks for nothing and undefined when it asks for vault-2.
  if (requestedId === undefined) return vaults[0]?.id;
  return vaults.find(({ id }) => id === requestedId)?.id;
}

export interface PluginIdentity {
  readonly pluginId: string;
  readonly pluginName: string;
  /** Virtual paths that the plugin may read. */
  readonly allowedPaths: readonly string[];
  readonly version?: string;
}

/**
 * The granted paths become the readable ones exactly as given, and the first also serves as
 * working directory. The list of vaults stays empty even if a granted path lies in a vault, so the
 * data rights cover no vault.
 */
export function createPluginExecutionContext(
  persistence: ContextPersistence,
  eventBus: ContextEventBus,
  { pluginId, pluginName, allowedPaths, version = "1.0.0" }: PluginIdentity,
): ExecutionContext {
  const appDataPath = getDefaultDataDirectory();
  // Read once, so that creation and last activity start out equal.
  const now = Date.now();
  return new ExecutionContext(persistence, eventBus, {
    ...newSession(),
    type: "plugin",
    actorId: pluginId,
    environment: {
      vaults: [],
      appDataPath,
      workingDirectory: allowedPaths[0] ?? appDataPath,
      env: { PLUGIN_NAME: pluginName, PLUGIN_ID: pluginId },
    },
    capabilities: {
      filesystem: {
        permissions: { readable: allowedPaths, writable: [`app://plugins/${pluginId}/cache`], deletable: [] },
        quotas: { maxFileSize: 50 * MB, maxTotalSize: 500 * MB, maxOperationsPerMinute: 50 },
      },
      llm: { providers: [], quotas: NO_MODEL_CALLS },
      commands: { allowedCommands: [] },
      network: { allowedDomains: [] },
      data: { allowedVaults: [], canCreateVaults: false, canDeleteVaults: false },
    },
    plugin: { name: pluginName, version, allowedPaths, createdAt: now, lastActiveAt: now },
  });
}

export interface AppIdentity {
  readonly version: string;
  readonly environment: "production" | "development";
  readonly appDataPath: string;
}

/**
 * Gives the application its rights over the whole system and its own files, with a limit on
 * concurrent model calls alone.
 */
export function createAppExecutionContext(
  persistence: ContextPersistence,
  eventBus: ContextEventBus,
  { version, environment, appDataPath }: AppIdentity,
): ExecutionContext {
  const everywhere = ["system:///", "app://"];
  // The fixed id must come after the spread, which would otherwise put a random one in its place.
  // The context keeps the id "app" across starts, while the session id inside runtime is new each
  // time.
  return new ExecutionContext(persistence, eventBus, {
    ...newSession(),
    id: "app",
    type: "app",
    actorId: "app",
    environment: { vaults: [], appDataPath, workingDirectory: appDataPath },
    capabilities: {
      filesystem: {
        permissions: { readable: everywhere, writable: everywhere, deletable: everywhere },
        quotas: { maxFileSize: UNLIMITED, maxTotalSize: UNLIMITED, maxOperationsPerMinute: UNLIMITED },
      },
      llm: {
        providers: ALL_PROVIDERS,
        quotas: { maxCallsPerDay: UNLIMITED, maxTokensPerCall: UNLIMITED, maxConcurrentCalls: 10 },
      },
      commands: { allowedCommands: ["*"] },
      network: { allowedDomains: ["*"] },
      data: { allowedVaults: ["*"], canCreateVaults: true, canDeleteVaults: true },
    },
    app: { version, environment, startedAt: Date.now() },
  });
}

/**
 * Builds new arrays and two independent random ids per call, so contexts share no session data.
 * The time is read once, so a session begins with its last activity equal to its start.
 */
function newSession(): Pick<ExecutionContextState, "id" | "userConfig" | "runtime"> {
  const now = Date.now();
  return {
    id: randomUUID(),
    userConfig: { costPreviewThresholdUsd: DEFAULT_COST_PREVIEW_THRESHOLD_USD },
    runtime: {
      sessionId: randomUUID(),
      sessionStarted: now,
      lastActivity: now,
      openFiles: [],
      activeProcesses: [],
    },
  };
}

export function vaultRoot(vaultId: string): string {
  return `vault://${vaultId}`;
}
