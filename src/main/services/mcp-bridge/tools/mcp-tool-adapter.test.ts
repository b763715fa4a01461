/*
 * Runs the adapter against a real action registry filled with small test actions, and reads what
 * an AI program would get back. The first test compares the listed schemas, the second the texts
 * of successful and failed calls, and the third what happens to calls that come before the actions
 * are registered. They share one helper that builds the registry and the adapters over it.
 */
import { expect, it } from "vitest";
import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { userContext } from "../../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { testAction } from "../../action-registry/testing/test-action.ts";
import { McpToolAdapter } from "./mcp-tool-adapter.ts";

const VAULT = "vault-1";

/**
 * Besides the ready adapter it gives `create`, which puts another adapter with a different context
 * service over the same registry. That is how the tests act without a service or without a user.
 */
function offer(...actions: Partial<ActionDefinition>[]) {
  const registry = new ActionRegistry();
  // The action's own fields come last and win over the preset, so a case can set `sideEffectClass:
  // "write"` or `agentExposable: false`.
  for (const action of actions) registry.register(testAction({ ...MCP_READ_PRESET, ...action }));
  const getActiveUserContext = async (): Promise<ExecutionContext | undefined> => userContext(VAULT);
  const create = (service: { getActiveUserContext: typeof getActiveUserContext } | undefined) =>
    new McpToolAdapter({ registry, contextService: () => service });
  return { create, adapter: create({ getActiveUserContext }), registry };
}

it("lists what AI programs may call, with the input that they have to send", async () => {
  const vaultId = z.string();
  const { adapter } = offer(
    { id: "note.empty", inputSchema: z.object({}) },
    { id: "note.text", inputSchema: z.string() },
    { id: "note.page", inputSchema: z.object({ limit: z.int().default(20), after: z.string().optional() }) },
    { id: "note.read", inputSchema: z.object({ vaultId, id: z.string() }), vaultScoped: true },
    { id: "note.mark", inputSchema: z.object({ mark: z.string().regex(/^\p{RGI_Emoji}$/v) }) },
    { id: "note.code", inputSchema: z.object({ code: z.string().regex(/^\p{L}+$/u) }) },
    { id: "note.link", inputSchema: z.object({ link: z.string().startsWith("res:") }) },
    { id: "note.order", inputSchema: z.object({ ids: z.array(z.string()).readonly() }) },
    { id: "note.refined", inputSchema: z.object({ vaultId }).refine(() => true), vaultScoped: true },
    { id: "note.inner", agentExposable: false },
    { id: "note.window", surfaces: ["in-app"] },
  );
  const tools = await adapter.getMcpTools();
  const text = { type: "string" };
  // Keyed by name, so the order of the list doesn't matter. `toEqual` also fails on additional
  // tools, which proves that `note.refined`, `note.inner` and `note.window` are left out.
  // `note_read` has lost its `vaultId`, `limit` isn't required because it has a default, and the
  // pattern with the `v` flag is dropped while the one with the `u` flag stays.
  expect(Object.fromEntries(tools.map(({ name, inputSchema }) => [name, inputSchema]))).toEqual({
    note_empty: { type: "object", properties: {} },
    note_text: { type: "object", properties: { parameters: text }, required: ["parameters"] },
    note_page: {
      type: "object",
      properties: { limit: expect.objectContaining({ default: 20 }), after: text },
    },
    note_mark: { type: "object", properties: { mark: text }, required: ["mark"] },
    note_code: {
      type: "object",
      properties: { code: { ...text, pattern: "^\\p{L}+$" } },
      required: ["code"],
    },
    note_link: { type: "object", properties: { link: { ...text, pattern: "^res:.*" } }, required: ["link"] },
    note_order: { type: "object", properties: { ids: { type: "array", items: text } }, required: ["ids"] },
    note_read: { type: "object", properties: { id: text }, required: ["id"] },
  });
});

it("runs what is called in the user’s vault, and says in the protocol’s words what went wrong", async () => {
  const { adapter, create } = offer(
    {
      id: "note.read",
      vaultScoped: true,
      inputSchema: z.object({ vaultId: z.string() }),
      outputSchema: z.any(),
      // Gives its input back, so that the answer shows which `vaultId` the adapter filled in.
      execute: async (input) => ({ read: input }),
    },
    { id: "note.text", inputSchema: z.string(), outputSchema: z.any(), execute: async (input) => input },
    {
      id: "note.fails",
      execute: async () => {
        throw new Error("The <note> is gone");
      },
    },
    {
      id: "note.keeps",
      sideEffectClass: "write",
      // The action itself succeeds here. Its data says that nothing was changed, and the program
      // has to see that as an error.
      execute: async () => ({ ok: false, reason: "The <note> is closed" }),
    },
    { id: "note.inner", agentExposable: false },
    { id: "note.window", surfaces: ["in-app"] },
  );
  // Folds a result into one string, so that a single comparison covers both the text and the error
  // flag.
  const call = async (name: string, input: Record<string, unknown> = {}, caller = adapter) => {
    const { content, isError } = await caller.dispatch(name, input);
    return `${isError ? "Error: " : ""}${content[0]?.text}`;
  };
  // An empty `vaultId` counts as none, so the active vault takes its place.
  expect(await call("note_read", { vaultId: "" })).toBe(`{"read":{"vaultId":"${VAULT}"}}`);
  // The action receives the bare string `<b>` from the field `parameters`. Its answer is escaped
  // and then written as JSON, which is where the inner quotes come from.
  expect(await call("note_text", { parameters: "<b>" })).toBe('"&lt;b&gt;"');
  expect(await call("note_fails")).toBe(
    "Error: Tool 'note_fails' execution failed: The &lt;note&gt; is gone",
  );
  expect(await call("note_keeps")).toBe("Error: The &lt;note&gt; is closed");
  // A hidden action and one that doesn't exist must give the same text, or a program could find
  // out what is hidden.
  for (const name of ["note_inner", "note_missing"]) {
    expect(await call(name)).toBe(`Error: Tool not found: ${name}`);
  }
  expect(await call("note_window")).toContain("Error: This call was denied");
  // Without the field `parameters` the action gets undefined, which its string schema refuses.
  expect(await call("note_text", {})).toContain("Error: Tool 'note_text' error: ");
  // Three ways to have nobody to act for: no service at all, a service that finds no user, and one
  // that fails. Each has a text of its own.
  const missing = { getActiveUserContext: async () => undefined };
  const locked = { getActiveUserContext: () => Promise.reject(new Error("database is locked")) };
  expect(await call("note_read", {}, create(undefined))).toContain("service not yet wired");
  expect(await call("note_read", {}, create(missing))).toContain("no active user context. Launch the app");
  expect(await call("note_read", {}, create(locked))).toContain("context (database is locked)");
});

it("shows no more of actions that the start still brings", async () => {
  const { adapter, registry } = offer();
  // Stays pending until the actions are registered, which holds back the calls and the list
  // requested below.
  const start = Promise.withResolvers<void>();
  registry.expectActions(start.promise);
  const answers = [adapter.dispatch("note_read", {}), adapter.dispatch("note_inner", {})];
  const tools = adapter.getMcpTools();
  const project = () => ({
    structuredContent: { title: "Plan" },
    text: "Plan",
    _meta: { projectionVersion: "1" },
  });
  const read = {
    // The path is only in the raw answer. The expected text `Plan` shows that the projection is
    // what gets rendered.
    execute: async () => ({ title: "Plan", path: "/home/ada/plan.md" }),
    forModels: { project },
  };
  registry.register(testAction({ ...MCP_READ_PRESET, id: "note.read", ...read }));
  registry.register(testAction({ ...MCP_READ_PRESET, id: "note.inner", agentExposable: false }));
  // Has to come after both registrations: the waiting calls look up their actions as soon as this
  // resolves.
  start.resolve();
  expect(await Promise.all(answers)).toMatchObject([
    { content: [{ text: "Plan" }] },
    { content: [{ text: "Tool not found: note_inner" }], isError: true },
  ]);
  expect(await tools).toMatchObject([{ name: "note_read" }]);
});
