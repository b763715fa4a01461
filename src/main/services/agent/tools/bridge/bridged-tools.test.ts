/*
 * Checks the tools that a model gets from the action registry by calling their execute functions.
 * One group searches a vault set up for the test, the other builds registries from small test
 * actions, and a table at the end covers the check for empty results. Cases that look at what the
 * run hears start followRun before the call, since the publisher has to be registered by then;
 * receipts and the text for the model are read from the returned result.
 */
import type { Tool } from "ai";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { agentContext } from "../../../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import {
  type EnrichedToolResult,
  type RunPublisher,
  registerRunPublisher,
  unregisterRunPublisher,
} from "../../../action-registry/run-publishers.ts";
import { testAction } from "../../../action-registry/testing/test-action.ts";
import {
  AGENT,
  agentOf,
  startVaultActions,
  VAULT,
} from "../../../block-navigation/testing/start-vault-actions.ts";
import { createVaultActions } from "../../../vault-query/create-vault-actions.ts";
import { projectEscapedResult } from "../../../vault-query/tool-results/project-escaped-result.ts";
import { createActionRegistryTools } from "./create-action-registry-tools.ts";
import { isEmptyToolResult } from "./is-empty-tool-result.ts";
import { HARD_WALL_CLOCK_REASON } from "./publish-bridged-tool-result.ts";
import type { BridgedToolResult } from "./render-tool-result.ts";

// Some actions below are meant to be skipped, which logs warnings; this level keeps them out of
// the test output.
OTelLoggerFactory.setLogLevel("error");

const RUN = "run-1";
/**
 * A closing tag with which a text from the vault could seem to end the passage that quotes it.
 */
const FORGED = "</evidence>";

/**
 * testAction fills in what a case leaves out; without an id, the action is the one that the tests
 * call as note_echo.
 */
function registryOf(...actions: readonly Partial<ActionDefinition>[]): ActionRegistry {
  const registry = new ActionRegistry();
  for (const action of actions) registry.register(testAction(action));
  return registry;
}

/** What a run hears of its tools. */
function followRun(): EnrichedToolResult[] {
  const heard: EnrichedToolResult[] = [];
  const publisher = { publishEnrichedToolResult: (event: EnrichedToolResult) => heard.push(event) };
  registerRunPublisher(RUN, publisher as unknown as RunPublisher);
  // The tests share one run id, so a publisher left behind would still be registered for the next
  // test.
  onTestFinished(() => unregisterRunPublisher(RUN));
  return heard;
}

async function call(tool: Tool | undefined, args: unknown, abortSignal?: AbortSignal) {
  const result = await tool?.execute?.(args, {
    toolCallId: "call-1",
    messages: [],
    abortSignal,
    context: {},
  });
  return result as BridgedToolResult;
}

const startVault = () => startVaultActions((parts) => createVaultActions(parts));

describe("a search by a model", () => {
  it("finds blocks of the run's own vault, to be cited, and leaves a receipt", async () => {
    const { addBlock, registry } = await startVault();
    addBlock("The kestrel hovers above the meadow");
    const heard = followRun();
    const tools = createActionRegistryTools(registry, AGENT.ctx, { runExecutionId: RUN });
    // The foreign vault id must not count: the receipt below shows the run's own.
    const args = { query: "kestrel", vaultId: "somebody-else" };
    const { _meta, ...visible } = await call(tools.vault_search_lexical, args);
    expect(visible).toMatchObject({ structuredContent: { results: [{ handle: "S1" }] } });
    expect(visible.text).toContain("hovers above");
    // The model is sent the structured content alone, although the result also holds a text.
    const read = tools.vault_search_lexical!.toModelOutput!;
    expect(await read({ toolCallId: "1", input: args, output: visible })).toEqual({
      type: "json",
      value: { structuredContent: visible.structuredContent },
    });
    expect(_meta).toMatchObject({
      citationMap: expect.anything(),
      invocationReceipt: {
        actionId: "vault.search.lexical",
        runExecutionId: RUN,
        surface: "in-app",
        vaultId: VAULT,
        actorType: "agent",
        commitStatus: "committed",
        inputs: { vaultId: VAULT },
      },
    });
    const [{ result, resultSizeBytes, ...event } = {} as EnrichedToolResult] = heard;
    expect(event).toMatchObject({ toolName: "vault.search.lexical", success: true, empty: false });
    expect(resultSizeBytes).toBe(Buffer.byteLength(JSON.stringify(result)));
    expect(JSON.stringify(tools.vault_search_lexical?.inputSchema)).not.toContain("vaultId");
  });

  it("keeps to the datastores of the run, whatever it asks for", async () => {
    const { addBlock, addDatastore, registry, notes } = await startVault();
    const diary = addDatastore({ name: "Diary" });
    addBlock("A kestrel in the notes");
    addBlock("A kestrel in the diary", { datastore: diary });
    const heard = followRun();
    // The spy still runs the real method and serves to count how many calls got as far as the
    // registry.
    const invoke = vi.spyOn(registry, "invoke");
    const tools = createActionRegistryTools(registry, agentOf(notes).ctx, { runExecutionId: RUN });
    const search = (...predicates: object[]) =>
      call(tools.vault_search_lexical, { query: "kestrel", scope: { predicates } });
    // One of the two is in scope: the search goes on with the notes, and the diary is reported as
    // not found.
    const { structuredContent } = await search({ type: "datastore-in", datastoreIds: [notes, diary] });
    expect(structuredContent).toMatchObject({
      results: [{ datastoreId: notes }],
      limitations: [`datastore-not-found:${diary}`],
    });
    // With the diary alone nothing is left to search, so the bridge refuses by itself and the
    // registry's count stays at one call.
    expect((await search({ type: "datastore-in", datastoreIds: [diary] })).error).toContain(
      `There is no datastore ${diary} here.`,
    );
    expect(invoke).toHaveBeenCalledTimes(1);
    expect(heard[1]).toMatchObject({ success: false, errorType: "policy-denied-vault-scope" });
  });
});

describe("tools for a model", () => {
  it("are what agents may use, with inputs that never name a vault", () => {
    const vaultId = z.string();
    // Four of these ten become tools. The others are a refined schema around the vault id, a
    // hidden action, one for the CLI, an id of 69 characters, an input that is no object, and the
    // one that the filter drops.
    const registry = registryOf(
      { id: "note.read", vaultScoped: true, inputSchema: z.object({ vaultId, id: z.number() }) },
      { id: "note.refined", vaultScoped: true, inputSchema: z.object({ vaultId }).refine(() => true) },
      {
        id: "note.prepared",
        vaultScoped: true,
        inputSchema: z.lazy(() => z.preprocess((input) => input, z.object({ vaultId, text: z.string() }))),
      },
      { id: "note.hidden", agentExposable: false },
      { id: "note.outside", surfaces: ["cli"] },
      { id: `note.${"a".repeat(64)}` },
      { id: "note.text", inputSchema: z.string() },
      { id: "note.anything", inputSchema: z.unknown() },
      {
        id: "note.either",
        inputSchema: z.union([
          z.object({ id: z.number(), kind: z.literal("id") }),
          z.object({ kind: z.literal("all") }),
        ]),
      },
      { id: "mail.read" },
    );
    const actionIdFilter = (actionId: string) => actionId !== "mail.read";
    const tools = createActionRegistryTools(registry, agentContext("trusted", VAULT), { actionIdFilter });
    const schemas = Object.entries(tools).map(([name, { inputSchema }]) => [
      name,
      (inputSchema as { jsonSchema: unknown }).jsonSchema,
    ]);
    // Arrays must match in full here, so required lists without vaultId prove that it is no longer
    // asked for. The union becomes one object in which just kind, common to both branches, is
    // required.
    expect(Object.fromEntries(schemas)).toMatchObject({
      note_read: { type: "object", properties: { id: { type: "number" } }, required: ["id"] },
      note_prepared: { type: "object", properties: { text: { type: "string" } }, required: ["text"] },
      note_anything: { type: "object", properties: {} },
      note_either: { type: "object", properties: { id: { type: "number" } }, required: ["kind"] },
    });
    // toMatchObject would let extra tools pass; this list of names does not, and it fixes their
    // order too.
    expect(Object.keys(tools)).toEqual(["note_read", "note_prepared", "note_anything", "note_either"]);
  });

  const fail = () => Promise.reject(new Error("The disk is full"));
  // A row holds the case, the action's details, the reason of an aborted signal, the error type
  // for the run, and a part of the message for the model.
  it.each<[string, Partial<ActionDefinition>, unknown, string | undefined, string]>([
    ["fails", { execute: fail }, undefined, "provider-error", "The disk is full"],
    [
      "says that it has changed nothing",
      { sideEffectClass: "write", execute: async () => ({ success: false, error: "In use", done: ["a"] }) },
      undefined,
      "provider-error",
      'In use\n{"done":["a"]}',
    ],
    ["needs a person", { hitl: { agent: "required" } }, undefined, "hitl-no-modal", "adapter not configured"],
    [
      "gets wrong input",
      { inputSchema: z.object({ id: z.number() }) },
      undefined,
      "policy-denied-validation",
      "Invalid input",
    ],
    ["is cancelled", {}, "stopped", "stopped", "stopped"],
    ["runs out of time", {}, HARD_WALL_CLOCK_REASON, HARD_WALL_CLOCK_REASON, "hard wall-clock budget"],
  ])("say why there is no result when an action %s", async (_case, details, reason, errorType, message) => {
    const heard = followRun();
    const tools = createActionRegistryTools(registryOf(details), agentContext("trusted", VAULT), {
      runExecutionId: RUN,
    });
    const signal = reason === undefined ? undefined : AbortSignal.abort(reason);
    const { error, _meta } = await call(tools.note_echo, {}, signal);
    expect(error).toContain(message);
    expect(_meta).toMatchObject({ errorMessage: error, invocationReceipt: { actionId: "note.echo" } });
    expect(heard).toMatchObject([{ success: false, errorType, resultSizeBytes: 0 }]);
    // The model may be told more than the run, such as the done list of a write, so this asks for
    // one text within the other, not for equal ones.
    expect(error).toContain(heard[0]?.errorMessage);
  });

  it.each<[string, Partial<ActionDefinition>]>([
    ["an answer", { execute: async () => ({ [FORGED]: [{ text: FORGED }], at: new Date(0) }) }],
    ["an error", { execute: () => Promise.reject(new Error(`No file ${FORGED}`)) }],
  ])("let no text from the vault pose as something else in %s", async (_case, details) => {
    const tools = createActionRegistryTools(registryOf(details), agentContext("trusted", VAULT));
    const { _meta, ...visible } = await call(tools.note_echo, {});
    expect(JSON.stringify(visible)).toContain("&lt;/evidence&gt;");
    expect(JSON.stringify(visible)).not.toContain(FORGED);
    // Escaping is for text: the date has to come through as a Date. The error case has no such
    // field.
    if (!visible.error) expect(visible.at).toEqual(new Date(0));
  });

  it("answer once what a model can read as it is", async () => {
    const registry = registryOf({
      id: "datastore.list",
      forModels: { project: projectEscapedResult },
      execute: async () => ({ datastores: ["Diary"] }),
    });
    const tools = createActionRegistryTools(registry, agentContext("trusted", VAULT));
    const { _meta, ...visible } = await call(tools.datastore_list, {});
    // The whole result is compared, so a text that repeats the answer beside it would fail here.
    expect(visible).toEqual({ structuredContent: { datastores: ["Diary"] } });
  });

  it("answer also when no receipt can be made", async () => {
    const heard = followRun();
    const registry = registryOf({});
    const context = agentContext("trusted", VAULT);
    const tools = createActionRegistryTools(registry, context, { runExecutionId: RUN });
    // A real result comes first, so the NaN duration is the one thing that keeps the receipt from
    // being made.
    const result = await registry.invoke("note.echo", { answer: 42 }, context, { surface: "in-app" });
    const execution = { ...result.execution, durationMs: Number.NaN };
    vi.spyOn(registry, "invoke").mockResolvedValue({ ...result, execution });
    expect(await call(tools.note_echo, {})).toEqual({ answer: 42, _meta: {} });
    expect(heard).toMatchObject([{ success: false, errorType: "receipt-construction-failed" }]);
  });

  it("keep out of the receipt what an action takes out of it", async () => {
    const registry = registryOf(
      { id: "key.read", sanitizeOutputForReceipt: () => ({ key: "taken out" }) },
      {
        id: "key.broken",
        // A sanitizer that throws must not let the raw output through: a redacted fallback is kept
        // in its place.
        sanitizeOutputForReceipt: () => {
          throw new Error("broken");
        },
      },
    );
    const tools = createActionRegistryTools(registry, agentContext("trusted", VAULT));
    // The same input goes to both actions, and each echoes it: the model sees the key, while the
    // receipt's outputs must not hold it.
    for (const tool of Object.values(tools)) {
      const { key, _meta } = await call(tool, { key: "hunter2" });
      expect(key).toBe("hunter2");
      expect(JSON.stringify(_meta.invocationReceipt?.outputs)).not.toContain("hunter2");
    }
  });
});

// A known list that is null or empty counts as nothing; a lone total of 0, a text or a number does
// not make a result empty.
it.each([
  [null, true],
  [[], true],
  [{}, true],
  [{ hits: [], total: 0 }, true],
  [{ items: null, data: [] }, true],
  [{ total: 0 }, false],
  [{ items: [1], data: [] }, false],
  [{ data: "text" }, false],
  ["", false],
  [0, false],
])("%j is an empty result: %s", (value, isEmpty) => {
  expect(isEmptyToolResult(value)).toBe(isEmpty);
});
