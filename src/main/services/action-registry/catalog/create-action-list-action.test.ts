import { describe, expect, it } from "vitest";
import { z } from "zod";
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { agentContext, userContext } from "../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry.ts";
import { testAction } from "../testing/test-action.ts";
import type { ActionCatalog } from "./build-action-catalog.ts";
import { createActionListAction } from "./create-action-list-action.ts";

OTelLoggerFactory.setLogLevel("error");

const registry = new ActionRegistry();
registry.register(createActionListAction(registry));
for (const action of [
  testAction({ id: "note.read", tier: [] }),
  testAction({ id: "note.write", tier: ["pro"], surfaces: ["in-app"] }),
  testAction({ id: "note.compact", agentExposable: false }),
  testAction({ id: "vault.query.count", outputSchema: z.object({ since: z.date() }) }),
]) {
  registry.register(action);
}

async function list(input: object = {}, ctx = userContext(), surface: ActionSurface = "in-app") {
  const result = await registry.invoke("action.list", input, ctx, { surface });
  const catalog = (result as { data: ActionCatalog }).data;
  return { ...catalog, ids: catalog.actions.map(({ id }) => id) };
}

function agent(changes: { actorId?: string; tier?: "free" }): ExecutionContext {
  const context = agentContext("sandboxed");
  context.updateWithProducer((state) => void Object.assign(state, changes));
  return context;
}

describe("action.list", () => {
  it("lists what can be called where the caller is, and nothing of other surfaces", async () => {
    const everywhere = ["action.list", "note.read", "vault.query.count"];
    const inApp = { ids: ["action.list", "note.read", "note.write", "vault.query.count"], count: 4 };
    expect(await list()).toMatchObject({ ...inApp, effectiveSurface: "in-app" });
    expect(await list({ surface: "mcp" }, userContext(), "mcp")).toMatchObject({ ids: everywhere });
    expect(await list({ domain: "note" })).toMatchObject({ ids: ["note.read", "note.write"] });
    const elsewhere = await list({ surface: "in-app" }, userContext(), "mcp");
    expect(elsewhere).toEqual({ actions: [], effectiveSurface: null, count: 0, ids: [] });
  });

  it("keeps agents to their tier and to what their project may call", async () => {
    expect(await list({}, agent({ tier: "free" }))).toMatchObject({
      ids: ["action.list", "note.read", "vault.query.count"],
    });
    expect(await list({}, agent({ tier: "free", actorId: "project:vault-1:7" }))).toMatchObject({
      ids: ["action.list", "vault.query.count"],
    });
  });

  it("gives the schemas that can be told", async () => {
    const { actions } = await list({ includeSchemas: true });
    const schemas = new Map(actions.map((action) => [action.id, action.schemas]));
    expect(schemas.get("action.list")?.input).toMatchObject({ properties: { domain: { type: "string" } } });
    expect(schemas.get("note.read")?.output).toMatchObject({ type: "object" });
    expect(schemas.get("vault.query.count")).toBeUndefined();
  });
});
