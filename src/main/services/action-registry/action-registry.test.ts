/*
 * Runs real ActionRegistry instances against a mocked approval adapter and a mocked action body,
 * and checks both the returned result and which of the two mocks was called. The first suite
 * follows a call through its gates, the question to a person, the time limits, nested calls and
 * the events told afterwards; the second reads the receipt rows that calls leave in a database.
 * Both share the module's registry variable, which is replaced before each test and again by tests
 * that need other wiring, so the invoke helper must read it at call time. Results are compared as
 * values because a refusal is returned and not thrown.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { applicationDatabase } from "../../database/testing/application-database.ts";
import {
  agentContext,
  appContext,
  pluginContext,
  userContext,
} from "../../database/testing/test-contexts.ts";
import { ReceiptStore } from "../receipts/receipt-store.ts";
import { fixedReceiptDatabase } from "../receipts/testing/fixed-receipt-database.ts";
import type { ActionDefinition } from "./action-definition.ts";
import { type ActionInvokeOptions, ActionRegistry } from "./action-registry.ts";
import { listOfferedTools } from "./catalog/list-offered-tools.ts";
import type { HITLApprovalRequest, HITLApprovalResponse } from "./hitl-adapter.ts";
import { type RunPublisher, registerRunPublisher, unregisterRunPublisher } from "./run-publishers.ts";
import { testAction } from "./testing/test-action.ts";
import { thereIsNo } from "./there-is-no.ts";

// Completed actions are logged at info and a missing adapter at warn, so this level keeps both out
// of the test output.
OTelLoggerFactory.setLogLevel("error");

const VAULT = "vault-1";
/**
 * Asks only when the actor is an agent: the same details let a user's call in the app run at once,
 * but not an agent's.
 */
const ASKS_AGENTS = { hitl: { agent: "required" }, sideEffectClass: "write" } as const;

const requestApproval = vi.fn<(request: HITLApprovalRequest) => Promise<HITLApprovalResponse>>();
const execute = vi.fn<ActionDefinition["execute"]>();
let registry: ActionRegistry;

// Resetting drops recorded calls, earlier answers and unused one-time implementations, so nothing
// carries over. By default a person approves and the action returns its input, so a test only
// states where it differs. The registry is new each time because registered actions stay in it by
// id.
beforeEach(() => {
  requestApproval.mockReset().mockResolvedValue({ status: "approved" });
  execute.mockReset().mockImplementation(async (input) => input);
  registry = new ActionRegistry(new CentralEventBus());
  registry.setHITLAdapter({ requestApproval });
});

// Fake timers left on would stall later tests that wait on real ones, such as those with
// vi.waitFor or setImmediate.
afterEach(() => {
  vi.useRealTimers();
});

function invoke(
  details: Partial<ActionDefinition>,
  context: ExecutionContext,
  options: ActionInvokeOptions = {},
  input: unknown = {},
) {
  const action = testAction({ execute, ...details });
  // The first definition under an id wins within a test: details given with a later call for the
  // same id are ignored. Calls that need different details therefore need different ids.
  if (!registry.get(action.id)) registry.register(action);
  // The caller's options are spread last, so an explicit undefined surface replaces "in-app". The
  // row about a caller from nowhere depends on that.
  return registry.invoke(action.id, input, context, { surface: "in-app", ...options });
}

/**
 * Builds a new context on each call, since the producer changes it in place and the shared agent
 * must stay without grants.
 */
function agentWith(changes: { id?: string; tier?: "free" | "pro"; granted?: "write" | "destructive" }) {
  const agent = agentContext("sandboxed", VAULT);
  agent.updateWithProducer((state) => {
    state.actorId = changes.id ?? state.actorId;
    state.tier = changes.tier ?? state.tier;
    if (changes.granted) {
      // The grant is stored under the default action id, so it has no bearing on actions that a
      // test registers under another id.
      state.autonomyMemory = { "note.echo": { sideEffectClass: changes.granted, grantedAt: 1 } };
    }
  });
  return agent;
}

describe("ActionRegistry", () => {
  const app = appContext();
  const user = userContext(VAULT);
  const agent = agentContext("sandboxed", VAULT);
  const connection = agentWith({ id: `connection:${VAULT}` });

  // The last column is "runs", "asks" or the name of the gate that must refuse. "asks" also ends
  // in a run, because the default adapter approves.
  it.each<
    [string, Partial<ActionDefinition>, ExecutionContext, ActionInvokeOptions, "runs" | "asks" | string]
  >([
    ["a user", ASKS_AGENTS, user, {}, "runs"],
    ["an agent", ASKS_AGENTS, agent, {}, "asks"],
    ["an outside AI client in the user's name", ASKS_AGENTS, user, { surface: "mcp" }, "asks"],
    ["a plugin", { hitl: { plugin: "required" }, tier: [] }, pluginContext(), {}, "asks"],
    ["a user who destroys", { sideEffectClass: "destructive" }, user, {}, "asks"],
    ["the application at night", { sideEffectClass: "destructive" }, app, { surface: "internal" }, "runs"],
    ["a granted agent", ASKS_AGENTS, agentWith({ granted: "write" }), {}, "runs"],
    [
      "an agent that may write but destroys",
      { ...ASKS_AGENTS, sideEffectClass: "destructive" },
      agentWith({ granted: "write" }),
      {},
      "asks",
    ],
    ["a connection that reads", { sideEffectClass: "read" }, connection, {}, "runs"],
    ["a connection that writes", { sideEffectClass: "write" }, connection, {}, "asks"],
    ["a connection that destroys", { sideEffectClass: "destructive" }, connection, {}, "hitl"],
    ["an outside client of an inner action", { surfaces: ["in-app"] }, user, { surface: "mcp" }, "surface"],
    ["a caller from nowhere", {}, user, { surface: undefined }, "surface"],
    ["a run without the action", {}, user, { snapshot: new Map() }, "surface"],
    ["a free agent", { tier: ["pro"] }, agent, {}, "tier"],
    ["a trusted agent", { tier: ["pro"] }, agentContext("trusted", VAULT), {}, "runs"],
    ["a plugin without a tier", { tier: ["free"] }, pluginContext(), {}, "tier"],
    ["an agent without a scope", { scopePolicy: { requiredOnAgentActor: true } }, agent, {}, "validation"],
    ["an application without a vault", { vaultScoped: true }, app, {}, "vault-scope"],
    ["a user in a vault", { vaultScoped: true }, user, {}, "runs"],
  ])("meets %s", async (_who, details, context, options, expected) => {
    // Both tiers are allowed unless a row says otherwise, so the tier gate decides only the rows
    // that name a tier.
    const result = await invoke({ tier: ["free", "pro"], ...details }, context, options);
    // Anything but the two plain words is a gate name. For "tier", the result must fail with that
    // gate, the adapter must get 0 calls and the action 0; for "asks" the counts are 1 and 1.
    const isRefused = expected !== "runs" && expected !== "asks";
    expect(result).toMatchObject(isRefused ? { success: false, gate: expected } : { success: true });
    expect(requestApproval).toHaveBeenCalledTimes(expected === "asks" ? 1 : 0);
    expect(execute).toHaveBeenCalledTimes(isRefused ? 0 : 1);
  });

  it("asks nobody about what isn't there, and says so in the same words later on", async () => {
    // The same error is thrown once while the approval question is being prepared and once from
    // execute. Both must give the same message, and the first must end the call before the adapter
    // is reached.
    const refuse = async () => {
      throw thereIsNo("note", 7);
    };
    const answers = [
      await invoke({ id: "note.delete", ...ASKS_AGENTS, buildApprovalPayload: refuse }, agent),
      await invoke({ id: "note.read", execute: refuse }, agent),
    ];
    const error = { type: "execution", message: "There is no note 7 here." };
    expect(answers).toMatchObject([{ error }, { error }]);
    expect(requestApproval).not.toHaveBeenCalled();
  });

  it("changes nothing for a run before that is noted", async () => {
    // The expectation inside the witness works through its rejection: had execute run already, the
    // witness would fail, and the call below would not be a success.
    const witness = vi.fn(async () => expect(execute).not.toHaveBeenCalled());
    registry.setChangeWitness(witness);
    const run = { runExecutionId: "run-1" };
    const write = { id: "note.write", sideEffectClass: "write" } as const;
    expect(await invoke(write, user, run)).toMatchObject({ success: true });
    expect(witness.mock.calls).toEqual([["run-1", expect.any(String)]]);
    // Neither of these two calls may reach the witness: the first changes something but belongs to
    // no run, the second belongs to a run but only reads.
    await invoke(write, user);
    await invoke({ id: "note.read", sideEffectClass: "read" }, user, run);
    expect(witness).toHaveBeenCalledOnce();

    // Clears the calls but keeps the echoing implementation, so the count below covers only the
    // call whose witness fails.
    execute.mockClear();
    // The rejection leaves the gate sequence before execute is reached, and invoke turns it into a
    // failed result.
    witness.mockRejectedValue(new Error("The disk is full"));
    expect(await invoke(write, user, run)).toMatchObject({ success: false });
    expect(execute).not.toHaveBeenCalled();
  });

  it("heeds what the user has set for a connection", async () => {
    // "confirm" must win over a grant: the agent below holds a write grant for note.echo and the
    // action only reads, yet a person is asked.
    registry.setConnectionPolicies(async () => ({ "note.echo": "confirm", "note.read": "block" }));
    await invoke({ sideEffectClass: "read" }, agentWith({ id: connection.actorId, granted: "write" }));
    expect(requestApproval).toHaveBeenCalledOnce();
    const blocked = await invoke({ id: "note.read", sideEffectClass: "read" }, connection);
    expect(blocked).toMatchObject({ error: { type: "permission-denied" } });

    // Policies that can't be read must refuse the call, not fall back to the defaults. The call
    // below uses note.read as registered above, as a read, which a connection could otherwise run
    // unasked.
    registry.setConnectionPolicies(async () => Promise.reject(new Error("locked")));
    expect(await invoke({ id: "note.read" }, connection)).toMatchObject({ success: false });
    // The one run is the confirmed note.echo; neither the blocked call nor the one with unreadable
    // policies adds another.
    expect(execute).toHaveBeenCalledOnce();
  });

  it("keeps an agent out of a vault that is not its own", async () => {
    // The active vault stays vault-1 while only vault-2 is allowed, so the refusal comes from the
    // mismatch and not from a missing vault.
    const stranger = agentContext("sandboxed", VAULT);
    stranger.updatePath("capabilities", "data", "allowedVaults", ["vault-2"]);
    expect(await invoke({ vaultScoped: true }, stranger)).toMatchObject({
      error: {
        type: "permission-denied",
        message: `Actor 'agent-1' does not have access to vault '${VAULT}' for action 'note.echo'`,
      },
      gate: "vault-scope",
    });
  });

  // Only an explicit approval lets the action run. An unknown status and a failing adapter are
  // both reported as a timeout of 0 ms, while a real timeout keeps its own 5 ms.
  it.each<[HITLApprovalResponse | Error, object]>([
    [
      { status: "rejected", reason: "Not now" },
      { type: "hitl-rejected", reason: "Not now" },
    ],
    [
      { status: "timed-out", timeoutMs: 5 },
      { type: "hitl-timeout", timeoutMs: 5 },
    ],
    [{ status: "perhaps" } as never, { type: "hitl-timeout", timeoutMs: 0 }],
    [new Error("The window is gone"), { type: "hitl-timeout", timeoutMs: 0 }],
  ])("runs nothing after the answer %o", async (answer, error) => {
    requestApproval.mockImplementation(async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    });
    expect(await invoke(ASKS_AGENTS, agent)).toMatchObject({ success: false, error, gate: "hitl" });
    expect(execute).not.toHaveBeenCalled();
  });

  it("refuses what needs a person while nobody can be asked", async () => {
    // This registry has no adapter and expects no later actions, so there is nothing to wait for
    // and the refusal comes at once.
    registry = new ActionRegistry();
    expect(await invoke(ASKS_AGENTS, agent)).toMatchObject({
      error: { type: "hitl-rejected", reason: "HITL adapter not configured" },
    });
  });

  it("runs nothing when the approval comes after the run was cancelled", async () => {
    const answer = Promise.withResolvers<HITLApprovalResponse>();
    requestApproval.mockReturnValue(answer.promise);
    const run = new AbortController();
    const invocation = invoke(ASKS_AGENTS, agent, { abortSignal: run.signal });
    // The gates before the question are asynchronous. Aborting without this wait would cancel the
    // call before anybody was asked, which is the other case, covered further down.
    await vi.waitFor(() => expect(requestApproval).toHaveBeenCalled());
    run.abort();
    const cancelled = { error: { type: "hitl-rejected", reason: "cancelled" } };
    expect(await invocation).toMatchObject(cancelled);
    // The invocation has ended although the answer is still pending. The adapter learns of it
    // through the signal in its request.
    expect(requestApproval.mock.lastCall?.[0].abortSignal?.aborted).toBe(true);
    answer.resolve({ status: "approved" });
    // With a signal that is aborted from the start no question is put, so the adapter's count
    // stays at one.
    expect(await invoke(ASKS_AGENTS, agent, { abortSignal: run.signal })).toMatchObject(cancelled);
    expect(requestApproval).toHaveBeenCalledOnce();

    requestApproval.mockImplementation(async ({ abortSignal }) => {
      // The abort is queued before this function returns, so it fires before anything awaiting the
      // approval goes on: the approval is given, but for a run that is already cancelled. lateRun
      // is declared below and is only read once the adapter is called.
      queueMicrotask(() => lateRun.abort());
      return { status: abortSignal ? "approved" : "rejected" };
    });
    const lateRun = new AbortController();
    expect(await invoke(ASKS_AGENTS, agent, { abortSignal: lateRun.signal })).toMatchObject({
      success: false,
    });
    expect(execute).not.toHaveBeenCalled();
  });

  it("cancels what a cancelled action is waiting for", async () => {
    requestApproval.mockReturnValue(new Promise(() => {}));
    const inner = testAction({ id: "note.delete", sideEffectClass: "destructive" });
    registry.register(inner);
    // The inner call passes only its parent's execution id and no signal. The registry must add
    // the parent's signal itself; otherwise the inner question, which is never answered, would
    // keep the test waiting. The outer action returns the inner result, which is why the refusal
    // shows up under data.
    execute.mockImplementation((_input, { ctx, executionId: parentExecutionId }) =>
      registry.invoke(inner.id, {}, ctx, { surface: "in-app", parentExecutionId }),
    );
    const run = new AbortController();
    const invocation = invoke({}, user, { abortSignal: run.signal });
    await vi.waitFor(() => expect(requestApproval).toHaveBeenCalled());
    run.abort();
    expect(await invocation).toMatchObject({ data: { success: false, error: { reason: "cancelled" } } });
  });

  it("ends an execution only after its declared time, and tells it so", async () => {
    vi.useFakeTimers();
    let signal: AbortSignal | undefined;
    execute.mockImplementation((_input, { abortSignal }) => {
      signal = abortSignal;
      return new Promise((resolve) => setTimeout(resolve, 120_000, {}));
    });
    // Without a declared timeout, 120,000 ms of work is allowed to finish.
    const unlimited = invoke({ id: "note.slow" }, user);
    await vi.advanceTimersByTimeAsync(120_000);
    expect(await unlimited).toMatchObject({ success: true });

    // The same work takes twice the 60,000 ms declared here. The signal must be untouched at
    // 59,999 ms and aborted one step later, and the result must not wait for the rest of the work.
    const limited = invoke({ timeoutMs: 60_000 }, user);
    await vi.advanceTimersByTimeAsync(59_999);
    expect(signal?.aborted).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(signal?.aborted).toBe(true);
    expect(await limited).toMatchObject({
      error: { type: "execution", cause: { code: "TIMEOUT" } },
      gate: "execution",
    });
  });

  it("does nothing more for an action whose time is over", async () => {
    vi.useFakeTimers();
    const inner = vi.fn(async () => ({}));
    registry.register(testAction({ id: "note.add", execute: inner }));
    const late = vi.fn();
    // The body ignores its signal and goes on until 2000 ms, well past its limit of 1000 ms. Its
    // execution counts as running until the body ends, so the nested call still finds the aborted
    // parent and is refused.
    execute.mockImplementation(async (_input, { ctx, executionId: parentExecutionId }) => {
      await new Promise((resolve) => setTimeout(resolve, 2000));
      late(await registry.invoke("note.add", {}, ctx, { surface: "in-app", parentExecutionId }));
      return {};
    });
    const invocation = invoke({ timeoutMs: 1000 }, user);
    // The clock is run to the end before the result is awaited, since under fake timers nothing
    // else would move it.
    await vi.runAllTimersAsync();
    expect(await invocation).toMatchObject({ success: false, error: { cause: { code: "TIMEOUT" } } });
    expect(late).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ success: false }));
    expect(inner).not.toHaveBeenCalled();
  });

  it("stops an action's clock while something that it calls waits for a person", async () => {
    vi.useFakeTimers();
    requestApproval.mockImplementation(
      () => new Promise((resolve) => setTimeout(resolve, 3_600_000, { status: "approved" })),
    );
    registry.register(testAction({ id: "note.delete", sideEffectClass: "destructive" }));
    // The action's own work is 600 + 600 = 1200 ms, around an hour of waiting for a person. With a
    // limit of 1300 ms it finishes if the hour isn't counted. With 1100 ms only 500 ms are left
    // after the answer, so it must time out, which shows that the clock starts again.
    execute.mockImplementation(async (_input, { ctx, executionId: parentExecutionId }) => {
      await new Promise((resolve) => setTimeout(resolve, 600));
      const inner = await registry.invoke("note.delete", {}, ctx, { surface: "in-app", parentExecutionId });
      await new Promise((resolve) => setTimeout(resolve, 600));
      return { inner: inner.success };
    });
    const patient = invoke({ id: "note.tidy", timeoutMs: 1300 }, user);
    const hasty = invoke({ id: "note.sweep", timeoutMs: 1100 }, user);
    await vi.runAllTimersAsync();
    expect(await patient).toMatchObject({ success: true, data: { inner: true } });
    expect(await hasty).toMatchObject({ success: false, error: { cause: { code: "TIMEOUT" } } });
  });

  it("ends a circle of actions", async () => {
    // Each run calls the same action with itself as parent. The run at depth 7 gets the refusal
    // for depth 8 and returns both numbers, and every run above hands that data up unchanged.
    execute.mockImplementation(async (_input, { ctx, executionId, depth }) => {
      const next = await registry.invoke("note.echo", {}, ctx, {
        surface: "in-app",
        parentExecutionId: executionId,
      });
      return next.success ? (next.data as object) : { depth, error: next.error };
    });
    expect(await invoke({}, user)).toMatchObject({
      data: { depth: 7, error: { type: "max-depth-exceeded", depth: 8 } },
    });
  });

  it("tells whoever listens how an action has ended, also where only its answer says so", async () => {
    const outcomes: unknown[] = [];
    const bus = new CentralEventBus();
    bus.subscribe("system:action", ({ data }) => outcomes.push((data as { outcome?: string }).outcome));
    registry = new ActionRegistry(bus);
    const control = new AbortController();
    const end = (answer: object | Error) => {
      execute.mockImplementationOnce(async () => {
        if (answer instanceof Error) throw answer;
        return answer;
      });
      // The action must be a write: an answer of success: false then means that the change was not
      // made. Such a call still completes, so only the outcome in its event says "failed".
      return invoke({ sideEffectClass: "write" }, user, { abortSignal: control.signal });
    };
    await end({ success: true });
    await end({ success: false });
    await end(new Error("The drive is full."));
    const cancelled = end({ success: false });
    // The signal is shared by all calls of this test, so the cancelled one comes last. It is
    // aborted while the call is under way, which turns its outcome from "failed" into "cancelled".
    control.abort();
    await cancelled;
    // Events that carry no outcome are dropped before comparing.
    expect(outcomes.filter(Boolean)).toEqual(["succeeded", "failed", "failed", "cancelled"]);
  });

  it("never throws, and runs nothing that could not be checked", async () => {
    const fail = () => {
      throw new Error("broken");
    };
    // Each case has its own id because the helper keeps the first definition. The bodies throw an
    // Error, reject with a string and reject with an object without a prototype, which can't be
    // turned into text the usual way.
    const failures: [Partial<ActionDefinition>, string][] = [
      [{ id: "a.action", execute: fail }, "execution"],
      [{ id: "a.text", execute: () => Promise.reject("broken") }, "execution"],
      [{ id: "a.nothing", execute: () => Promise.reject(Object.create(null)) }, "execution"],
      [{ id: "a.predicate", requiresApproval: fail }, "hitl"],
      [{ id: "a.preview", requiresApproval: true, buildPreviewPayload: fail }, "plan-preview"],
      [
        { id: "a.plan", requiresApproval: true, buildPreviewPayload: async () => ({}) as never },
        "plan-preview",
      ],
      [{ id: "a.input", inputSchema: z.any().transform(fail) }, "validation"],
      [{ id: "a.output", outputSchema: z.any().transform(fail) }, "output-validation"],
      [{ id: "a.answer", outputSchema: z.string() }, "output-validation"],
    ];
    for (const [details, gate] of failures) {
      expect(await invoke(details, user)).toMatchObject({ success: false, gate });
    }
    // Only the two cases with a failing output schema reach the shared mock; the first three bring
    // their own execute, and the rest stop before running.
    expect(execute).toHaveBeenCalledTimes(2);
    expect(requestApproval).not.toHaveBeenCalled();
    expect(await registry.invoke("a.unknown", {}, user)).toMatchObject({
      success: false,
      error: { type: "not-found" },
    });
  });

  it("waits for an action that the start still brings", async () => {
    const start = Promise.withResolvers<void>();
    registry.expectActions(start.promise);
    // Called on the registry directly, because the helper would register the action at once and
    // there would be nothing to wait for.
    const early = registry.invoke("note.echo", { text: "hi" }, user, { surface: "in-app" });
    const offered = listOfferedTools(registry);
    registry.register(testAction({ execute, forPeople: { name: "Say it again" } }));
    registry.register(testAction({ id: "note.hidden", agentExposable: false }));
    start.resolve();
    expect(await early).toMatchObject({ success: true });
    // Comparing arrays also compares their length, so this shows that the action not exposed to
    // agents is left out.
    expect(await offered).toMatchObject([{ id: "note.echo", forPeople: { name: "Say it again" } }]);
  });

  it("asks nobody before the start has brought who can be asked", async () => {
    const start = Promise.withResolvers<void>();
    registry.setHITLAdapter(undefined);
    registry.expectActions(start.promise);
    const early = invoke({ sideEffectClass: "destructive" }, user);
    // Lets the invocation get as far as the missing adapter. Setting the adapter sooner would not
    // show that the registry waits for the start.
    await new Promise(setImmediate);
    registry.setHITLAdapter({ requestApproval });
    start.resolve();
    expect(await early).toMatchObject({ success: true });
    expect(requestApproval).toHaveBeenCalledOnce();
  });

  it("works on the plan that the user saw", async () => {
    const plan = {
      plan: { steps: [], totalCostEstimate: 0, affectsBlockCount: 2, confidence: "high" as const },
      runId: "run-1",
      actionId: "note.echo",
      resolvedBlockIds: [4, 5],
    };
    // Both the preview and the agent rule call for an approval, but only one question may come of
    // it. The block ids shown in it must be those that execute receives, and the trace holds their
    // number, 2.
    const details = { requiresApproval: true, buildPreviewPayload: async () => plan, ...ASKS_AGENTS };
    const result = await invoke(details, agent);
    expect(requestApproval).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ planPreviewData: { ...plan, hasCompensation: false } }),
    );
    expect(execute.mock.lastCall?.[1].approvedPlanPreview?.resolvedBlockIds).toEqual([4, 5]);
    expect(result).toMatchObject({
      policyTrace: { gate: "plan-preview", resolution: { plan: { resolvedBlockCount: 2 } } },
    });
  });

  // A user is not asked at 1000 tokens where an agent is. For an agent with high confidence the
  // limit lies somewhere between 100 and 1000 tokens each way; with low confidence a single token
  // is enough to ask.
  it.each([
    [1000, "high", user, 0],
    [1000, "high", agent, 1],
    [100, "high", agent, 0],
    [1, "low", agent, 1],
  ] as const)("asks about %i tokens at %s confidence", async (tokens, confidence, context, questions) => {
    const estimatedCost = { expectedInputTokens: tokens, expectedOutputTokens: tokens, confidence };
    expect(await invoke({ estimatedCost }, context)).toMatchObject({ success: true });
    expect(requestApproval).toHaveBeenCalledTimes(questions);
  });

  it("asks once, about the cost, where an approval is needed too", async () => {
    const estimatedCost = {
      expectedInputTokens: 1e5,
      expectedOutputTokens: 1e5,
      confidence: "high",
    } as const;
    await invoke({ ...ASKS_AGENTS, estimatedCost }, agent);
    const costPreviewData = { actionId: "note.echo", runTotalEstimate: 21, confidence: "high" };
    expect(requestApproval).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ costPreviewData }));
  });

  it("tells the run of every question and decision, whatever becomes of that", async () => {
    const told: [string, object][] = [];
    // Answers to any method name by noting the call and then throwing. The invocation must succeed
    // all the same, and the order of the notes shows the order of the events.
    const publisher = new Proxy({} as RunPublisher, {
      get: (_target, name) => (event: object) => {
        told.push([String(name), event]);
        throw new Error("The run is gone");
      },
    });
    registerRunPublisher("run-1", publisher);
    expect(await invoke(ASKS_AGENTS, agent, { runExecutionId: "run-1" })).toMatchObject({ success: true });
    // Publishers are kept by run id outside the registry, so a new registry would not forget this
    // one.
    unregisterRunPublisher("run-1");
    expect(told).toMatchObject([
      ["publishPolicyDecision", { gate: "hitl", decision: "hitl-required" }],
      ["publishHITLRequested", { kind: "approval", title: "Echo" }],
      ["publishHITLResolved", { approved: true, resolvedAs: "approved", userReasoning: null }],
      ["publishPolicyDecision", { gate: "execution", decision: "allow", reasonKind: "allowed" }],
    ]);
  });
});

describe("the receipts of an ActionRegistry", () => {
  const answer = { executionId: "answer-1", threadId: "thread-1" };

  // Replaces the shared registry before the work starts, so the invoke helper writes to this
  // database. Since invoke awaits the recording before it returns, the rows can be read right
  // after the work, in the order of insertion.
  async function rowsAfter(work: () => Promise<unknown>) {
    const { connection } = await applicationDatabase("agent-receipts");
    registry = new ActionRegistry(undefined, () => new ReceiptStore(fixedReceiptDatabase(connection)));
    registry.setHITLAdapter({ requestApproval });
    await work();
    return connection.all("SELECT * FROM action_invocations ORDER BY rowid");
  }

  it("tell what was done, refused and not found, but nothing that a run records itself", async () => {
    const user = userContext(VAULT);
    const rows = await rowsAfter(async () => {
      // The text is kept because the call belongs to an answer in a conversation; the token is
      // masked even so.
      await invoke({}, user, { answer }, { text: "hello", login: { token: "abc" } });
      requestApproval.mockResolvedValue({ status: "rejected", reason: "No" });
      await invoke({ id: "note.delete", sideEffectClass: "destructive" }, user, { answer });
      execute.mockRejectedValue(new Error("broken"));
      await invoke({ id: "note.break" }, appContext(), {
        surface: "internal",
        invocationContextHint: "compensation",
      });
      await registry.invoke("note.unknown", {}, user, { surface: "mcp" });
      // The fifth call leaves no row, as the owner of a run records its calls. Four rows are
      // therefore expected.
      await invoke({}, user, { runExecutionId: "run-1" });
    });
    expect(rows).toMatchObject([
      {
        run_id: null,
        run_execution_id: "answer-1",
        action_id: "note.echo",
        actor_id: "user-1",
        vault_id: VAULT,
        inputs: '{"text":"hello","login":{"token":"[secret]"}}',
        commit_status: "committed",
        error_type: null,
      },
      { error_type: "hitl-denied", gate: "hitl", hitl_outcome: expect.stringContaining("No") },
      { error_type: "provider-error", commit_status: "rolled_back", surface: "internal" },
      { action_id: "note.unknown", error_type: "policy-denied-unknown", surface: "mcp" },
    ]);
  });

  it("hold only what the action lets them, while the caller gets everything", async () => {
    const rows = await rowsAfter(async () => {
      const details: Partial<ActionDefinition> = {
        sanitizeInputForReceipt: () => ({ words: 1 }),
        // A sanitizer that fails must not make the receipt fall back to the raw output, nor fail
        // the call: the caller still gets the text.
        sanitizeOutputForReceipt: () => {
          throw new Error("broken");
        },
      };
      const result = await invoke(details, userContext(VAULT), { answer }, { text: "diary" });
      expect(result).toMatchObject({ data: { text: "diary" } });
    });
    expect(rows).toMatchObject([{ inputs: '{"words":1}', outputs: expect.not.stringContaining("diary") }]);
  });

  it("hold no texts without a conversation with which these would be deleted", async () => {
    // Mixes what may stay without a conversation, such as ids and the underscored fields, with
    // free text. The name is kept for the write but not for the plain call.
    const call = { blockId: 7, name: "Diary", text: "Dear diary", _triggeredBy: "cron", _taskId: "nightly" };
    execute.mockResolvedValue({ success: true, error: "No dear diary", entries: [{ _id: 8, text: "Dear" }] });
    const write = { id: "note.write", ...ASKS_AGENTS };
    const rows = await rowsAfter(async () => {
      await invoke({}, userContext(VAULT), {}, call);
      await invoke(write, agentContext("sandboxed", VAULT), {}, call);
      requestApproval.mockResolvedValue({ status: "rejected", reason: "It is dear to me" });
      await registry.invoke(write.id, call, agentContext("sandboxed", VAULT));
    });
    const upkeep = { _triggeredBy: "cron", _taskId: "nightly" };
    const ids = { success: true, entries: [{ _id: 8 }] };
    // Searches the whole rows and not just inputs and outputs, so the text can't turn up in
    // another column either. The kept name "Diary" doesn't match.
    expect(JSON.stringify(rows)).not.toMatch(/dear/i);
    // The call that did not run has null as output; String makes it "null", which parses back to
    // null.
    expect(
      rows.map(({ inputs, outputs }) => [inputs, outputs].map((json) => JSON.parse(String(json)))),
    ).toEqual([
      [{ blockId: 7, ...upkeep }, ids],
      [
        { blockId: 7, name: "Diary", ...upkeep },
        { ...ids, error: "[REDACTED]" },
      ],
      [{ blockId: 7, name: "Diary", ...upkeep }, null],
    ]);
  });
});
