/*
 * Checks which rights and which surroundings the context factories give to users, agents, plugins
 * and the application. The cases build a context from an identity and read back its capabilities
 * and environment, so the factories are tested together with the check that refuses an invalid
 * state. One in-memory persistence, one event bus and three vaults serve all cases.
 */
import { describe, expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { AgentTrustLevel } from "./execution-context-state.ts";
import { InMemoryContextPersistence } from "./in-memory-context-persistence.ts";
import {
  type AgentIdentity,
  createAgentExecutionContext,
  createAppExecutionContext,
  createPluginExecutionContext,
  createUserExecutionContext,
} from "./permission-templates.ts";

const persistence = new InMemoryContextPersistence();
const bus = new CentralEventBus();
const vaults = ["vault-1", "vault-2", "vault-3"].map((id) => ({ id, name: id, path: `/vaults/${id}` }));

/**
 * Describes a trusted agent without a project or a requested vault. The spread comes last, so a
 * case names just the fields it is about and these replace the defaults.
 */
function agent(identity: Partial<AgentIdentity>) {
  return createAgentExecutionContext(persistence, bus, {
    agentId: "agent-1",
    agentName: "Helper",
    trustLevel: "trusted",
    ownerId: "user-1",
    ownerVaults: vaults,
    ...identity,
  });
}

describe("a user", () => {
  it("may read, write and delete in all own vaults", () => {
    const context = createUserExecutionContext(persistence, bus, {
      userId: "user-1",
      vaults,
      activeVaultId: "vault-2",
    });
    const roots = ["vault://vault-1", "vault://vault-2", "vault://vault-3"];
    expect(context.capabilities.filesystem.permissions).toEqual({
      readable: [...roots, "app://"],
      writable: roots,
      deletable: roots,
    });
    // The second vault is active, which shows that the working directory follows the active vault
    // and not simply the first one.
    expect(context.environment).toMatchObject({
      activeVaultId: "vault-2",
      workingDirectory: "/vaults/vault-2",
    });
  });

  it("works in the first own vault when asking for somebody else's", () => {
    // "vault-9" is not in the list, so the search finds nothing and the first vault is taken. An
    // agent in the same position gets no active vault.
    const identity = { userId: "user-1", vaults, activeVaultId: "vault-9" };
    expect(createUserExecutionContext(persistence, bus, identity).activeVault?.id).toBe("vault-1");
  });

  it("needs no vault", () => {
    const context = createUserExecutionContext(persistence, bus, { userId: "user-1", vaults: [] });
    expect(context.activeVault).toBeUndefined();
    expect(context.capabilities.filesystem.permissions.readable).toEqual(["app://"]);
    expect(context.environment.workingDirectory).toBe(context.environment.appDataPath);
  });
});

describe("an agent", () => {
  // A row holds a title, the changed identity, the expected vaults and the expected active vault.
  // A project id decides the vault before the trust level is considered, so the trusted and the
  // sandboxed project agent get the same result. "vault-9" is not the owner's, which leaves an
  // empty list and nothing to activate.
  it.each<[string, Partial<AgentIdentity>, string[], string | undefined]>([
    ["trusted: every vault", {}, ["vault-1", "vault-2", "vault-3"], "vault-1"],
    [
      "trusted, asking for a vault",
      { activeVaultId: "vault-3" },
      ["vault-1", "vault-2", "vault-3"],
      "vault-3",
    ],
    ["sandboxed: the first vault", { trustLevel: "sandboxed" }, ["vault-1"], "vault-1"],
    [
      "sandboxed, asking for another vault: none is active",
      { trustLevel: "sandboxed", activeVaultId: "vault-2" },
      ["vault-1"],
      undefined,
    ],
    ["of a project: the project's vault", { agentId: "project:vault-2:7" }, ["vault-2"], "vault-2"],
    [
      "of a project, sandboxed",
      { agentId: "project:vault-2:7", trustLevel: "sandboxed" },
      ["vault-2"],
      "vault-2",
    ],
    ["of a project in a foreign vault", { agentId: "project:vault-9:7" }, [], undefined],
  ])("%s", (_, identity, allowedVaults, activeVaultId) => {
    const context = agent(identity);
    expect(context.vaults.map(({ id }) => id)).toEqual(allowedVaults);
    expect(context.capabilities.data.allowedVaults).toEqual(allowedVaults);
    expect(context.environment.activeVaultId).toBe(activeVaultId);
  });

  // The columns after the level are the readable paths, the writable paths and the model
  // providers.
  it.each<[AgentTrustLevel, string[], string[], string[]]>([
    ["trusted", ["vault://vault-1", "app://agents/agent-1"], ["app://agents/agent-1"], ["openai"]],
    ["sandboxed", ["app://agents/agent-1"], ["app://agents/agent-1"], ["openai"]],
    ["restricted", ["app://agents/agent-1"], [], []],
  ])("that is %s reaches no more than its level allows", (trustLevel, readable, writable, providers) => {
    // A single vault keeps the lists short. A sandboxed agent still has that vault among its
    // vaults, but its root is not a readable path.
    const { capabilities } = agent({ trustLevel, ownerVaults: vaults.slice(0, 1) });
    expect(capabilities.filesystem.permissions).toEqual({ readable, writable, deletable: writable });
    expect(capabilities.llm.providers).toEqual(providers);
  });

  it("cannot exist with an unknown trust level", () => {
    // The cast gets the value past the compiler. At run time "root" has no entry in the table of
    // model access, and the state check turns the incomplete state down.
    expect(() => agent({ trustLevel: "root" as AgentTrustLevel })).toThrow("Invalid initial state: ");
  });
});

it("a plugin reads what it was granted, writes its cache and deletes nothing", () => {
  const context = createPluginExecutionContext(persistence, bus, {
    pluginId: "mail",
    pluginName: "Mail",
    allowedPaths: ["vault://vault-1"],
  });
  // The granted path shows up under readable alone, while the cache folder is derived from the
  // plugin's id.
  expect(context.capabilities.filesystem.permissions).toEqual({
    readable: ["vault://vault-1"],
    writable: ["app://plugins/mail/cache"],
    deletable: [],
  });
});

it("the application has no limits but that of concurrent model calls", () => {
  const { capabilities } = createAppExecutionContext(persistence, bus, {
    version: "1.0.0",
    environment: "production",
    appDataPath: "/data",
  });
  // The large number is Number.MAX_SAFE_INTEGER, 2 ** 53 - 1, written out so that a changed
  // constant in the factory is noticed here.
  expect(capabilities.llm.quotas).toEqual({
    maxCallsPerDay: 9_007_199_254_740_991,
    maxTokensPerCall: 9_007_199_254_740_991,
    maxConcurrentCalls: 10,
  });
  expect(capabilities.data.allowedVaults).toEqual(["*"]);
});
