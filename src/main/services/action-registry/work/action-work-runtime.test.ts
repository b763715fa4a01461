/*
 * Exercises ActionWorkRuntime on its in-memory store, then the actions built on it, the rules on
 * who may see and cancel a job, and the descriptor registry. The helper start builds a fresh
 * runtime with one descriptor and a mock handler, so that a test names just what differs in the
 * descriptor or the invocation. Durable work goes on in the background and is awaited with
 * drainQueue; other modes have ended when execute settles. The store is read directly where a test
 * must see what was recorded, whoever owns it. The context ada is shared, so a test that switches
 * vaults makes its own.
 */
import { once } from "node:events";
import { describe, expect, it, vi } from "vitest";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { agentContext, appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../action-registry.ts";
import type { ActionWorkDescriptor } from "./action-work-descriptor.ts";
import { ActionWorkDescriptorRegistry } from "./action-work-descriptor-registry.ts";
import { ActionWorkRuntime } from "./action-work-runtime.ts";
import { createActionWorkActions } from "./create-action-work-actions.ts";
import { InMemoryActionWorkStore } from "./in-memory-action-work-store.ts";

const ACTION = "text.translate";
const ada = userContext("vault-1");
ada.updatePath("environment", "activeVaultId", "vault-1");

function start(descriptor: Partial<ActionWorkDescriptor> = {}) {
  const handler = vi.fn<ActionWorkDescriptor["handler"]>(async () => "translated");
  // One job at a time makes the order certain: a second queued job cannot begin before the first
  // has ended.
  const runtime = new ActionWorkRuntime({ queueConcurrency: 1 });
  // The overrides are spread last, so { executionMode: "adapter" } turns this durable descriptor
  // into one that is worked on at once and leaves the rest as it is.
  runtime.registerDescriptor({
    actionId: ACTION,
    executionMode: "durable",
    persistenceMode: "durable-job",
    resultSinks: [{ type: "return" }],
    cancellable: true,
    handler,
    queuedValue: () => "later",
    metadata: { language: "de" },
    ...descriptor,
  });
  const invocation = { ctx: ada, executionId: "invocation-1" };
  // Here too the details win: { executionId: undefined } takes the correlation away, and { ctx }
  // replaces ada.
  const execute = (details = {}) => runtime.execute(ACTION, { text: "hi" }, { ...invocation, ...details });
  return { runtime, handler, execute, invocation };
}

describe("ActionWorkRuntime", () => {
  it("does durable work later and keeps its outcome", async () => {
    const { runtime, execute, invocation } = start();
    const { value, job, modelVisible } = await execute({ surface: "in-app" });
    expect(value).toBe("later");
    expect(job).toMatchObject({ status: "queued", vaultId: "vault-1", invocationId: "invocation-1" });
    // The action stays listed until its work has ended, not just until it begins.
    expect(runtime.listQueuedActions()).toEqual([ACTION]);
    expect(job?.metadata).toMatchObject({
      language: "de",
      workflowContextSnapshot: { snapshotId: `workflow-snapshot:${job?.jobId}`, actionId: ACTION },
    });
    // Comparing the keys rather than matching some of them shows that neither metadata nor owner
    // reaches a model.
    expect(Object.keys(modelVisible!)).toEqual([
      "jobId",
      "actionId",
      "status",
      "progress",
      "cancelRequested",
    ]);
    await runtime.drainQueue();
    expect(runtime.listQueuedActions()).toEqual([]);
    expect(await runtime.getJob(job!.jobId, invocation)).toMatchObject({
      status: "succeeded",
      result: "translated",
      progress: { completed: 1, total: 1, message: "Completed" },
    });
  });

  it("does queued work in the vault where it was asked for", async () => {
    const { runtime, handler, execute } = start();
    const ctx = userContext("vault-1", "vault-2");
    ctx.updatePath("environment", "activeVaultId", "vault-1");
    await execute({ ctx });
    ctx.updatePath("environment", "activeVaultId", "vault-2");
    await runtime.drainQueue();
    // The mock keeps the very object it was called with, so a context shared with the caller would
    // show vault-2 here, whenever the handler ran.
    expect(handler.mock.lastCall?.[0].actionContext.ctx.environment.activeVaultId).toBe("vault-1");
  });

  it("does other work at once, with a record only where one is kept", async () => {
    const summarize = start({ executionMode: "model", persistenceMode: "return-only" });
    // The outcome must have no job in it, and the missing executionId shows that work without a
    // record needs no correlation.
    expect(await summarize.execute({ executionId: undefined })).toEqual({ value: "translated" });
    // The persistence mode is still durable-job, so a record is kept, but the mode adapter has the
    // caller wait until the work has succeeded.
    const describe = start({ executionMode: "adapter" });
    expect(await describe.execute()).toMatchObject({ value: "translated", job: { status: "succeeded" } });
  });

  // A row holds the expected code, the change to the descriptor and the change to the invocation.
  // The function in the metadata and the missing vault get past refuseUnfitWork and are stopped
  // later, yet before a job is stored.
  it.each<[string, Partial<ActionWorkDescriptor>, object]>([
    ["unsupported-mode", { executionMode: "agentic" }, {}],
    ["invalid-descriptor", { resultSinks: [{ type: "derived-block" }] }, {}],
    ["invalid-descriptor", { metadata: { run: () => {} } }, {}],
    ["missing-invocation-correlation", {}, { executionId: undefined }],
    ["missing-vault", {}, { ctx: appContext() }],
  ])("refuses with %s before there is a job", async (code, descriptor, details) => {
    const { runtime, execute } = start(descriptor);
    await expect(execute(details)).rejects.toMatchObject({ code });
    await expect(runtime.execute("text.unknown", {}, { ctx: ada })).rejects.toMatchObject({
      code: "descriptor-not-found",
    });
    // Covers both refused calls above, as they went to the same runtime.
    expect(await runtime.store.listJobs()).toEqual([]);
  });

  it("never starts a queued job that was cancelled", async () => {
    const { runtime, handler, execute, invocation } = start();
    const { job } = await execute();
    // The status is canceled at once, not canceling, because a job whose turn has not come has no
    // controller to abort.
    expect(await runtime.cancelJob(job!.jobId, invocation)).toMatchObject({ status: "canceled" });
    // The queue still gives the cancelled job its turn; #run finds that it has ended and returns
    // before the handler.
    await runtime.drainQueue();
    expect(handler).not.toHaveBeenCalled();
    expect(await runtime.getJob(job!.jobId, invocation)).toMatchObject({ status: "canceled" });
  });

  it("stores nothing of work that ends after it was cancelled", async () => {
    const persist = vi.fn();
    const { runtime, handler, execute, invocation } = start({
      executionMode: "adapter",
      resultSinks: [{ type: "derived-block", persist }],
    });
    // Cancelling from inside the handler makes sure that the work is running at that moment, so
    // the job can only be asked to stop.
    handler.mockImplementation(async ({ job, signal }) => {
      const canceling = await runtime.cancelJob(job!.jobId, invocation);
      expect([canceling.status, signal.aborted]).toEqual(["canceling", true]);
      return "too late";
    });
    // The handler ignored its signal, so the caller still gets the value, while the job ends as
    // canceled and the sink is skipped.
    expect(await execute()).toMatchObject({ value: "too late", job: { status: "canceled" } });
    expect(persist).not.toHaveBeenCalled();
  });

  it("follows the cancellation of the invocation that waits for it", async () => {
    const caller = new AbortController();
    // Return-only work has no job that could be cancelled, which leaves the caller's signal as the
    // way to stop it.
    const { handler, execute } = start({ executionMode: "model", persistenceMode: "return-only" });
    handler.mockImplementation(async ({ signal }) => {
      caller.abort(new Error("Not wanted any more"));
      // Throws the reason given to abort; the runtime wraps it but keeps its message, which is
      // what the test looks for.
      signal.throwIfAborted();
    });
    await expect(execute({ abortSignal: caller.signal })).rejects.toThrow("Not wanted any more");
  });

  it("keeps what sinks have stored until one fails", async () => {
    const full = async () => {
      throw new Error("The disk is full");
    };
    // The first sink stores, the second fails and the third is not reached, so exactly one result
    // is expected below.
    const { runtime, execute } = start({
      executionMode: "adapter",
      resultSinks: [
        { type: "derived-block", persist: async ({ output }) => ({ ref: "block-1", payload: output }) },
        { type: "resource-artifact", persist: full },
        { type: "metadata-update", persist: full },
      ],
    });
    await expect(execute()).rejects.toMatchObject({ code: "sink-failed", message: "The disk is full" });
    // The rejection carries no job, so the job is looked up in the store.
    const [job] = await runtime.store.listJobs();
    expect(job).toMatchObject({
      status: "failed",
      error: { type: "sink-failed", message: "The disk is full" },
    });
    expect(await runtime.store.listResults(job!.jobId)).toMatchObject([
      { sinkType: "derived-block", ref: "block-1", payload: "translated" },
    ]);
  });

  it("records how queued work fails and goes on with the next", async () => {
    const { runtime, handler, execute, invocation } = start();
    // Just the first job fails; the second falls back to the handler that start has set up.
    handler.mockImplementationOnce(async ({ reportProgress }) => {
      reportProgress({ completed: 1, total: 9 });
      // This report has no total. Joined with the one before, it must give 2 of 9, and it must be
      // written before the failure ends the job.
      reportProgress({ completed: 2 });
      throw new Error("No such language");
    });
    const first = await execute();
    const second = await execute();
    // Both jobs would be looked for in the new store and not be found there, hence the refusal.
    expect(() => runtime.replaceStore(new InMemoryActionWorkStore())).toThrow(
      "Cannot replace action-work store while jobs are active",
    );
    // Resolves although a job fails, since #runQueued lets no error out.
    await runtime.drainQueue();
    expect(await runtime.getJob(first.job!.jobId, invocation)).toMatchObject({
      status: "failed",
      progress: { completed: 2, total: 9 },
      error: { type: "handler-failed", message: "No such language" },
    });
    expect(await runtime.getJob(second.job!.jobId, invocation)).toMatchObject({ status: "succeeded" });
    // The same call is accepted once the queue is idle.
    runtime.replaceStore(new InMemoryActionWorkStore());
  });

  it("leaves what a shutdown interrupts to the next start, as if it still went on", async () => {
    const { runtime, handler, execute } = start();
    // Tells when the handler has begun. Without waiting for it, the shutdown could come while the
    // first job is still queued.
    const { promise: begun, resolve: begin } = Promise.withResolvers<void>();
    handler.mockImplementation(async ({ signal }) => {
      begin();
      // Ends only when shutdown aborts the signal, and then returns as if the work had been done.
      await once(signal, "abort");
      return "half of it";
    });
    await execute();
    await execute();
    await begun;
    await runtime.shutdown();
    await execute();
    // Newest first: the job asked for after the shutdown, the one held back by the concurrency of
    // 1, and the first, whose returned value has changed nothing.
    expect((await runtime.store.listJobs()).map(({ status }) => status)).toEqual([
      "queued",
      "queued",
      "running",
    ]);
    expect(handler).toHaveBeenCalledOnce();
  });
});

describe("the actions of long work", () => {
  it("show and cancel an actor's own jobs of the active vault, without their content", async () => {
    const { runtime, execute } = start();
    const registry = new ActionRegistry();
    for (const action of createActionWorkActions(() => runtime)) registry.register(action);
    const { job } = await execute();
    const { jobId } = job!;
    const invoke = (id: string, input: object, ctx: ExecutionContext = ada) =>
      registry.invoke(id, input, ctx, { surface: "in-app" });

    expect(await invoke("action.work.cancel", { jobId })).toMatchObject({ data: { job: { jobId } } });
    const { data } = (await invoke("action.work.list", {})) as { data: { jobs: object[] } };
    expect(data.jobs).toHaveLength(1);
    // A listed job may tell how the work goes, but not whose it is or what it holds.
    for (const hidden of ["result", "metadata", "actorId", "actorType", "idempotencyKey"]) {
      expect(data.jobs[0]).not.toHaveProperty(hidden);
    }

    const elsewhere = userContext("vault-2");
    elsewhere.updatePath("environment", "activeVaultId", "vault-2");
    // The agent is in the same vault as the job, so its request passes the vault check and fails
    // on the actor.
    const agent = agentContext("trusted", "vault-1");
    agent.updatePath("environment", "activeVaultId", "vault-1");
    for (const [id, input, ctx, code] of [
      ["action.work.get", { jobId }, elsewhere, "vault-mismatch"],
      ["action.work.get", { jobId }, agent, "actor-mismatch"],
      ["action.work.get", { jobId: "unknown" }, ada, "job-not-found"],
      ["action.work.list", { vaultId: "vault-2" }, ada, "vault-mismatch"],
    ] as const) {
      // The registry answers with success false instead of throwing, and the code stands in front
      // of the message, as in "vault-mismatch: ".
      const { success, error } = (await invoke(id, input, ctx)) as { success: boolean; error?: Error };
      expect([success, error?.message]).toEqual([false, expect.stringContaining(`${code}: `)]);
    }
  });
});

describe("work that an agent has begun", () => {
  // Both rows have the same user and vault; the surface alone decides whether the agent's job is
  // seen.
  it.each([
    ["is open to the user in the window", ada, "in-app", 1],
    ["is not to the user's clients outside", ada, "mcp", 0],
  ] as const)("%s", async (_, ctx, surface, count) => {
    const { runtime, execute } = start();
    const agent = agentContext("trusted", "vault-1");
    agent.updatePath("environment", "activeVaultId", "vault-1");
    await execute({ ctx: agent });
    // A job that is not open to the caller is left out of the list without an error.
    expect(await runtime.listJobs({}, { ctx, surface })).toHaveLength(count);
  });
});

describe("work that the user has begun", () => {
  // A row holds the surface the job was begun on, the surface the cancellation comes from, and the
  // status or error code expected.
  it.each([
    ["in-app", "mcp", "actor-mismatch"],
    ["mcp", "mcp", "canceled"],
    ["mcp", "in-app", "canceled"],
  ] as const)("on the surface %s is cancelled on the surface %s: %s", async (begun, surface, outcome) => {
    const { runtime, execute, invocation } = start();
    const { job } = await execute({ surface: begun });
    const answer = runtime.cancelJob(job!.jobId, { ...invocation, surface });
    // Maps an answer to its status and a refusal to its code, so that one expected string fits
    // both.
    expect(
      await answer.then(
        ({ status }) => status,
        ({ code }) => code,
      ),
    ).toBe(outcome);
  });
});

describe("ActionWorkDescriptorRegistry", () => {
  it("takes one descriptor for each known action", () => {
    const descriptors = new ActionWorkDescriptorRegistry({ hasAction: (id) => id === ACTION });
    // The cast is enough here, as these checks turn on the actionId alone.
    const descriptor = { actionId: ACTION } as ActionWorkDescriptor;
    descriptors.register(descriptor);
    expect(() => descriptors.register(descriptor)).toThrow(
      `Action-work descriptor already registered for '${ACTION}'`,
    );
    // An id that was not registered before keeps the rule on duplicates out of this case.
    expect(() => descriptors.register({ ...descriptor, actionId: "text.other" })).toThrow(
      "Cannot register action-work descriptor for unknown action 'text.other'",
    );
  });
});
