import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { MCP_READ_PRESET, MCP_WRITE_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { agentContext } from "../../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import type { HITLAdapter } from "../../action-registry/hitl-adapter.ts";
import { testAction } from "../../action-registry/testing/test-action.ts";
import { startVaultActions, VAULT } from "../../block-navigation/testing/start-vault-actions.ts";
import { createVaultActions } from "../../vault-query/create-vault-actions.ts";
import { createRunToolBridge } from "./create-run-tool-bridge.ts";
import { ExternalAgentFacade, type ExternalAgentFacadeParts } from "./external-agent-facade.ts";
import { ScopedMcpSessionRegistry } from "./scoped-mcp-session-registry.ts";

/**
 * Has to equal the session registry's default lifetime, because the tests below step to one
 * millisecond short of it and exactly onto it.
 */
const HOUR_MS = 60 * 60_000;

const AGENT = agentContext("trusted", VAULT);

/**
 * All runs share one thread, so sessions differ by run alone unless a test changes the thread. The
 * execution id is derived from the run: `run-1` gives `execution of run-1`, which the approval
 * test looks for.
 */
const refsOf = (runId: string, executionContext: ExecutionContext = AGENT) => ({
  runId,
  executionId: `execution of ${runId}`,
  threadId: "thread-1",
  vaultId: VAULT,
  scopeLockHash: "hash",
  executionContext,
});

/**
 * By default nothing is held back: writing is possible, and an agent with two empty lists counts
 * as unlimited, not as one without tools. Given parts are spread last and replace these.
 */
function offer(registry: ActionRegistry, parts: Partial<ExternalAgentFacadeParts> = {}) {
  return new ExternalAgentFacade({
    registry,
    contextService: () => undefined,
    writeBridgeAvailable: true,
    findAgent: async () => ({ config: { toolIds: [], searchableToolIds: [] } }),
    ...parts,
  });
}

/**
 * The read preset lies beneath each action's own fields, so an action becomes a writing one by
 * spreading the write preset into them.
 */
function registryOf(...actions: Partial<ActionDefinition>[]) {
  const registry = new ActionRegistry();
  for (const action of actions) registry.register(testAction({ ...MCP_READ_PRESET, ...action }));
  return registry;
}

describe("A program that answers in the place of an agent", () => {
  // `note.window` has only the in-app surface and must therefore be missing from every row below,
  // even for an agent without limits.
  const registry = registryOf(
    { id: "collection.list" },
    { id: "note.read" },
    { id: "note.write", ...MCP_WRITE_PRESET },
    { id: "note.window", surfaces: ["in-app"] },
  );
  const only = (toolIds: string[], searchableToolIds: string[] = []) => ({
    findAgent: async () => ({ config: { toolIds, searchableToolIds } }),
  });

  // Each row changes one thing against the first. In the third, one id is written with a dot and
  // one with an underscore, and one is only searchable: both spellings and both lists have to
  // count.
  it.each<[string, string, Partial<ExternalAgentFacadeParts>, string[]]>([
    ["all that programs may call", "system-default", {}, ["collection_list", "note_read", "note_write"]],
    ["what agents of projects may use", "project:vault-1a:7", {}, ["collection_list"]],
    [
      "what the user has left the agent",
      "system-default",
      only(["note.read"], ["note_write"]),
      ["note_read", "note_write"],
    ],
    [
      "what changes nothing",
      "system-default",
      { writeBridgeAvailable: false },
      ["collection_list", "note_read"],
    ],
    ["nothing where the agent is gone", "system-default", { findAgent: async () => undefined }, []],
  ])("gets %s", async (_, agentId, parts, names) => {
    const tools = await offer(registry, parts).listTools({
      actorId: agentId,
      capabilities: AGENT.capabilities,
    });
    // Compares order as well as names, so the tools must come in the order in which their actions
    // were registered.
    expect(tools.map(({ name }) => name)).toEqual(names);
  });

  it("can't call anything else", async () => {
    const invoke = vi.spyOn(registry, "invoke");
    const facade = offer(registry, only(["note.read"]));
    expect(await facade.callTool("note_write", {}, AGENT)).toEqual({
      content: [{ type: "text", text: "Tool 'note_write' is not available to this external agent runtime." }],
      isError: true,
    });
    // The error text alone wouldn't show that the action was left alone; this proves the refusal
    // came before the registry was asked to run it.
    expect(invoke).not.toHaveBeenCalled();
  });

  it("is answered in the words of the protocol", async () => {
    const ask = (method: string, params?: unknown) =>
      offer(registry).handleRequest({ method, params, executionContext: AGENT });
    expect(await ask("initialize")).toMatchObject({
      protocolVersion: "2024-11-05",
      serverInfo: { name: "kestrune-external-agent", version: "0.1.0" },
    });
    expect(await ask("initialized")).toEqual({});
    // An empty object matches any tool, but the array must still have exactly three entries.
    expect(await ask("tools/list")).toMatchObject({
      tools: [{}, { name: "note_read", sideEffectClass: "read" }, { sideEffectClass: "write" }],
    });
    // An exact comparison, so a `privateMeta` or `readAs` with a value would fail it. The array
    // sent as arguments must not make the call fail either.
    expect(await ask("tools/call", { name: "note_read", arguments: ["a"] })).toEqual({
      content: [{ type: "text", text: "{}" }],
    });
    await expect(ask("tools/steal")).rejects.toThrow("Method not found: tools/steal");
  });
});

it("numbers the sources of all searches of a run, and tells them to the application alone", async () => {
  const { addBlock, registry } = await startVaultActions((parts) => createVaultActions(parts));
  addBlock("The kestrel hovers");
  addBlock("The heron stands");
  const sessions = new ScopedMcpSessionRegistry();
  // Both searches must use this one bridge, as it holds the count; a second bridge would start
  // again from its own `lastSourceNumber`.
  const bridge = createRunToolBridge({ facade: offer(registry), sessions, refs: refsOf("run-1") });
  const search = (query: string) => bridge.callTool("vault_search_lexical", { query });
  const first = await search("kestrel");
  expect(first.privateMeta).toMatchObject({ citationMap: { S1: { sourceHandle: "S1" } } });
  // Taken alone, this search would call its source S1 again. The bridge has already given out one
  // number, so it becomes S2.
  const second = await search("heron");
  expect(second.privateMeta).toMatchObject({ citationMap: { S2: { sourceHandle: "S2" } } });
  // The new number has to appear in the text, the structured results and the private citation map
  // alike, or a citation would point to the wrong source.
  expect(second).toMatchObject({
    content: [{ type: "text", text: expect.stringContaining('<source id="S2"') }],
    structuredContent: { results: [{ handle: "S2" }] },
  });
  expect(second).not.toHaveProperty("_meta");
});

it("has the user asked where the answer is written that needs it", async () => {
  const registry = registryOf({ id: "note.write", ...MCP_WRITE_PRESET, requiresApproval: true });
  // The answer is a rejection, but the test looks only at what the adapter was asked.
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "rejected" }));
  registry.setHITLAdapter({ requestApproval });
  const parts = { facade: offer(registry), sessions: new ScopedMcpSessionRegistry(), callerName: "Codex" };
  await createRunToolBridge({ ...parts, refs: refsOf("run-1") }).callTool("note_write", {});
  // The caller's name and the execution id reach the adapter through the options that the bridge
  // passes to the facade, not through the execution context.
  expect(requestApproval.mock.calls).toMatchObject([
    [{ callerName: "Codex", runExecutionId: "execution of run-1" }],
  ]);
});

describe("The tools of a run", () => {
  // Sessions compare `Date.now()` and set no timers, so moving the date is enough to let them run
  // out.
  beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
  afterEach(() => void vi.useRealTimers());

  // Each call of `note.wait` leaves an unsettled promise in `waiting` and the signal it was given
  // in `signals`, at the same index. A test can so hold a call open, end it as it likes and see
  // whether it was told to stop.
  function start() {
    const waiting: PromiseWithResolvers<object>[] = [];
    const signals: (AbortSignal | undefined)[] = [];
    const registry = registryOf(
      { id: "note.read" },
      {
        id: "note.wait",
        outputSchema: z.any(),
        execute: (_input, { abortSignal }) => {
          const answer = Promise.withResolvers<object>();
          waiting.push(answer);
          signals.push(abortSignal);
          return answer.promise;
        },
      },
    );
    const sessions = new ScopedMcpSessionRegistry();
    const facade = offer(registry);
    const open = (runId: string) => createRunToolBridge({ facade, sessions, refs: refsOf(runId) });
    return { open, sessions, signals, waiting };
  }

  it("are there as long as it calls them, and while the user thinks about a call", async () => {
    const { open, waiting } = start();
    const bridge = open("run-1");
    // Gives `undefined` for an answered call and `true` for a refused one. Asking is itself a
    // call, so an answer also renews the session.
    const isRefused = async () => (await bridge.callTool("note_read", {})).isError;
    for (const _hour of [1, 2]) {
      // Two steps of an hour less a millisecond add up to nearly two hours. The second call can
      // only succeed if the first one gave the session a fresh hour.
      vi.advanceTimersByTime(HOUR_MS - 1);
      expect(await isRefused()).toBeUndefined();
    }
    const call = bridge.callTool("note_wait", {});
    // The action starts some awaits after the call, and `waiting[0]` doesn't exist before that.
    await vi.waitFor(() => expect(waiting).toHaveLength(1));
    vi.advanceTimersByTime(20 * HOUR_MS);
    // This short call begins and ends inside the waiting one. The count falls from 2 to 1, not to
    // 0, so the session must still have no end.
    expect(await isRefused()).toBeUndefined();
    waiting[0]!.resolve({});
    expect((await call).isError).toBeUndefined();
    // The hour counts from the end of the last call. An expiry equal to the present moment is
    // already over, so exactly one hour is enough.
    vi.advanceTimersByTime(HOUR_MS);
    expect(await isRefused()).toBe(true);
  });

  it("end with it, and so does what it has called", async () => {
    const { open, sessions, signals, waiting } = start();
    const bridge = open("run-1");
    // Opened in the same thread, to show that ending one run leaves another in its conversation
    // alone.
    const other = open("run-2");
    const call = bridge.callTool("note_wait", {});
    await vi.waitFor(() => expect(waiting).toHaveLength(1));
    sessions.expireRun("run-1");
    expect(signals[0]?.aborted).toBe(true);
    // Aborting only signals the action; the test has to settle the promise itself, or `call` would
    // never end.
    waiting[0]!.reject(new Error("stopped"));
    const refuse = (name: string) => ({
      content: [{ text: `Tool '${name}' can't be called any more: this run has ended.` }],
      isError: true,
    });
    // The action failed with "stopped", but since the session's signal was aborted, the bridge
    // must report the end of the run instead.
    expect(await call).toMatchObject(refuse("note_wait"));
    expect(await bridge.callTool("note_read", {})).toMatchObject(refuse("note_read"));
    expect((await other.callTool("note_read", {})).isError).toBeUndefined();
    other.expire("turn completed");
    expect(sessions.get(other.token)).toBeUndefined();
  });

  it("are for no other run and no other conversation", () => {
    const { sessions } = start();
    const { token } = sessions.create(refsOf("run-1"));
    // The token alone isn't enough: run and thread must both match, and the next two lines change
    // one of them at a time.
    expect(sessions.validate(token, { runId: "run-1", threadId: "thread-1" })).toMatchObject({ token });
    expect(sessions.validate(token, { runId: "run-1", threadId: "thread-2" })).toBeUndefined();
    expect(sessions.validate(token, { runId: "run-2", threadId: "thread-1" })).toBeUndefined();
    // With a lifetime of 0 the expiry equals the creation time, so the session is over at its
    // first lookup. A run may have several sessions, each with its own token.
    expect(sessions.get(sessions.create(refsOf("run-1"), 0).token)).toBeUndefined();
  });
});
