import { describe, expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { InMemoryContextPersistence } from "../../database/context/in-memory-context-persistence.ts";
import {
  createAgentExecutionContext,
  createUserExecutionContext,
} from "../../database/context/permission-templates.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { applyActionDefaults } from "../action-registry/prepare-action-definition.ts";
import { testInvocation } from "../action-registry/testing/test-invocation.ts";
import { describeToolInput } from "../agent/tools/describe-tool-input.ts";
import { startVaults } from "./testing/start-vaults.ts";
import { buildVaultIdentityActions, buildVaultManagementActions } from "./vault-actions.ts";

async function startWithActions() {
  const vaults = await startVaults();
  const one = await vaults.create("One");
  const two = await vaults.create("Two");
  const records = [one, two].map(({ id, name, dataPath }) => ({ id, name, path: dataPath, ownerId: "anna" }));
  const definitions: ActionDefinition[] = [
    ...buildVaultManagementActions(vaults.subsystem),
    ...buildVaultIdentityActions({ vaultService: vaults.vaults }),
  ];
  const actions = new Map(definitions.map((action) => [action.id, action]));
  const invoke = (
    id: string,
    input: object,
    ctx: ExecutionContext,
    surface?: ActionInvocationContext["surface"],
  ) => actions.get(id)!.execute(input, testInvocation(ctx, { surface }));
  const bus = new CentralEventBus();
  const persistence = new InMemoryContextPersistence();
  const user = createUserExecutionContext(persistence, bus, { userId: "anna", vaults: records });
  const agent = (trustLevel: "trusted" | "sandboxed") =>
    createAgentExecutionContext(persistence, bus, {
      agentId: "agent-1",
      agentName: "Archivist",
      trustLevel,
      ownerId: "anna",
      ownerVaults: records,
    });
  return { ...vaults, one, two, actions, agent, invoke, user };
}

describe("vault actions", () => {
  it("reach only vaults that are open to the caller", async () => {
    const { agent, invoke, one, subsystem, two, user, vaults } = await startWithActions();
    const foreign = await vaults.createVault("ben", "Secret");
    const remove = (vaultId: string) => ({ vaultId, deleteFiles: true });
    const refused = (vaultId: string) => ({ success: false, error: `Vault not found: ${vaultId}` });
    expect(await invoke("vault.delete", remove(foreign.id), user)).toMatchObject(refused(foreign.id));
    // Agents, and clients in the user's name, keep to the active vault.
    expect(await invoke("vault.delete", remove(two.id), agent("trusted"))).toMatchObject(refused(two.id));
    expect(await invoke("vault.delete", remove(two.id), user, "mcp")).toMatchObject(refused(two.id));
    const move = { vaultId: two.id, newPath: "/tmp" };
    expect(await invoke("vault.updateDataPath", move, agent("trusted"))).toEqual(refused(two.id));
    expect(await invoke("vault.setActive", { vaultId: two.id }, agent("sandboxed"))).toMatchObject({
      error: "not-found",
    });
    expect(await subsystem.hasVault(two.id)).toBe(true);

    expect(await invoke("vault.setActive", { vaultId: two.id }, agent("trusted"))).toMatchObject({
      success: true,
    });
    expect(await invoke("vault.delete", remove(one.id), agent("trusted"))).toMatchObject({ success: true });
    expect(await invoke("vault.delete", remove(two.id), user)).toMatchObject({ success: true });
  });

  it("create a vault for the user behind the caller, whom models don't have to know", async () => {
    const { actions, agent, invoke, user, vaults } = await startWithActions();
    const { properties } = describeToolInput(applyActionDefaults(actions.get("vault.create")!));
    expect(Object.keys(properties)).toEqual(["name", "dataPath"]);
    for (const [name, ctx] of [["Of an agent", agent("sandboxed")] as const, ["Own", user] as const]) {
      expect(await invoke("vault.create", { name }, ctx)).toMatchObject({ success: true, vault: { name } });
    }
    expect(await invoke("vault.create", { name: "Theirs", userId: "ben" }, agent("trusted"))).toEqual({
      success: false,
      error: "Only the active user's vaults are available",
    });
    expect(await vaults.getUserVaults("anna")).toHaveLength(4);
  });

  it("tell clients outside nothing of a closed vault", async () => {
    const { agent, invoke, one, user } = await startWithActions();
    const open = await invoke("vault.getActive", {}, user, "mcp");
    expect(open).toEqual({ vault: expect.objectContaining({ id: one.id, isActive: true }) });
    expect(JSON.stringify(open)).not.toContain(one.dataPath);

    user.updatePath("capabilities", "data", "allowedVaults", []);
    expect(await invoke("vault.getActive", {}, user, "in-app")).toEqual({ vault: null, reason: "forbidden" });
    expect(await invoke("vault.getActive", {}, user, "mcp")).toStrictEqual({ vault: null });
    user.updatePath("environment", "activeVaultId", undefined);
    expect(await invoke("vault.getActive", {}, user, "cli")).toEqual({ vault: null, reason: "none" });
    expect(await invoke("vault.getActive", {}, user, "mcp")).toStrictEqual({ vault: null });
    expect(await invoke("vault.list", {}, user)).toEqual({ vaults: [] });
    expect(await invoke("vault.list", {}, agent("sandboxed"))).toMatchObject({
      vaults: [{ id: one.id, isActive: true }],
    });
  });

  it("suit the registry, and wait for a person when an agent asks", async () => {
    const { actions } = await startWithActions();
    const registry = new ActionRegistry();
    for (const action of actions.values()) registry.register(action);
    expect(registry.discover({ surfaces: ["mcp"] }).map(({ id }) => id)).not.toContain("vault.list");
    expect(registry.discover({ tags: ["vault-management"] })).toMatchObject(
      Array.from({ length: 4 }, () => ({ hitl: { agent: "required" } })),
    );
    expect(registry.get("vault.delete")).toMatchObject({
      sideEffectClass: "destructive",
      requiresApproval: true,
    });
  });
});
