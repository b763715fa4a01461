/*
 * Sends an action that needs approval through the registry and checks how the waiting invocation
 * ends: by the user's no, an aborted run, a withdrawn question or an expired one. The tests act on
 * the question while the invocation is still open, either from an onQuestion listener or after
 * polling the pending list. They then compare what the caller gets with what the manager has
 * recorded.
 */
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { agentContext } from "../../../database/testing/test-contexts.ts";
import { testAction } from "../../action-registry/testing/test-action.ts";
import { ActionRegistryHITLAdapter } from "./action-registry-hitl-adapter.ts";
import { openApprovals } from "./testing/open-approvals.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * Each test opens its own approvals with its own execute spy, so no question or call leaks from
 * one test into the next.
 */
async function openWithAction() {
  const approvals = await openApprovals();
  const { registry } = approvals;
  const execute = vi.fn(async () => ({}));
  registry.register(testAction({ sideEffectClass: "write", hitl: { agent: "required" }, execute }));
  const invoke = (abortSignal?: AbortSignal) =>
    registry.invoke("note.echo", {}, agentContext("sandboxed"), {
      surface: "in-app",
      runExecutionId: "run-1",
      abortSignal,
    });
  const pending = () => approvals.manager.getPendingRequestsForActor("user-1");
  return { ...approvals, execute, invoke, pending };
}

describe("an action that waits for the user", () => {
  it("tells who asks for what, and heeds the user's no", async () => {
    const { invoke, pending, answer, execute } = await openWithAction();
    // Not awaited yet: the invocation settles only after the answer further down, so awaiting it
    // here would block the test.
    const invocation = invoke();
    // An empty array is truthy and would end the polling at once, hence the undefined while
    // nothing is pending.
    const [request] = await vi.waitUntil(async () => ((await pending()).length > 0 ? pending() : undefined));
    expect(request).toMatchObject({
      type: "approval",
      title: "Echo",
      requestedBy: { actorId: "agent-1", actorType: "agent" },
      metadata: { actionId: "note.echo", runExecutionId: "run-1" },
      approvalData: { riskLevel: "medium", actor: { id: "agent-1", type: "agent" } },
    });
    await answer(request!, false, { comment: "Not now" });
    expect(await invocation).toMatchObject({ error: { type: "hitl-rejected", reason: "Not now" } });
    expect(execute).not.toHaveBeenCalled();
  });

  it("asks no more once its run was cancelled, and a late yes is refused", async () => {
    const { invoke, onQuestion, pending, answer, execute, manager } = await openWithAction();
    const run = new AbortController();
    const asked = Promise.withResolvers<Parameters<typeof answer>[0]>();
    // Registered before the invocation starts, so that its question cannot be missed.
    onQuestion(asked.resolve);
    const invocation = invoke(run.signal);
    const request = await asked.promise;
    run.abort();
    expect(await invocation).toMatchObject({ error: { type: "hitl-rejected", reason: "cancelled" } });
    // Polled, so that the test does not depend on whether the question is closed before or after
    // the invocation returns.
    await vi.waitFor(async () => expect(await pending()).toEqual([]));
    await expect(answer(request, true)).rejects.toThrow("is already cancelled");
    expect(await manager.getRequest(request.id)).toMatchObject({ status: "cancelled" });
    expect(execute).not.toHaveBeenCalled();
  });

  it("asks no more once the vault was deleted in which it would work", async () => {
    const { registry, manager, pending } = await openWithAction();
    const invocations = ["vault-1", "vault-2"].map((vaultId) =>
      registry.invoke("note.echo", {}, agentContext("sandboxed", vaultId), { surface: "in-app" }),
    );
    await vi.waitFor(async () => expect(await pending()).toHaveLength(2));
    // Only the first vault's question matches. The second invocation is left waiting on purpose,
    // as its question must still be pending below.
    await manager.cancelActionRequests(({ metadata }) => metadata?.vaultId === "vault-1");
    expect(await invocations[0]).toMatchObject({ error: { type: "hitl-rejected", reason: "cancelled" } });
    expect(await pending()).toMatchObject([{ metadata: { vaultId: "vault-2" } }]);
  });

  it.each(["while the question is put", "afterwards"])(
    "ends when its execution's questions are withdrawn %s",
    async (when) => {
      const { invoke, onQuestion, manager, pending } = await openWithAction();
      onQuestion(({ executionId }) => {
        const withdraw = () => manager.cancelRequestsByExecution(executionId);
        // A direct call withdraws during the announcement itself, when the adapter may not know
        // the question's id yet. With setTimeout the withdrawal comes in a later turn of the event
        // loop.
        return when === "afterwards" ? setTimeout(withdraw) : withdraw();
      });
      expect(await invoke()).toMatchObject({ error: { type: "hitl-rejected", reason: "cancelled" } });
      expect(await pending()).toEqual([]);
    },
  );

  it("ends with its question that expired while the computer slept", async () => {
    const { invoke, onQuestion, manager } = await openWithAction();
    // Only the clock is moved; timers run on as before. The adapter's own timer is therefore not
    // due, and the end has to come from the expired question.
    const clock = vi.spyOn(Date, "now");
    onTestFinished(() => clock.mockRestore());
    onQuestion(({ expiresAt }) =>
      setTimeout(() => {
        // Set to exactly expiresAt, so reaching that moment must already count as expired.
        clock.mockReturnValue(expiresAt!);
        void manager.checkExpiredRequests();
      }),
    );
    expect(await invoke()).toMatchObject({ error: { type: "hitl-timeout" } });
  });

  it("ends when its question is withdrawn at once", async () => {
    const { invoke, onQuestion, manager } = await openWithAction();
    // Withdrawn by its id from within the announcement, so the adapter has to notice it afterwards
    // by asking the manager for the question's state.
    onQuestion(({ id }) => manager.cancelRequest(id));
    expect(await invoke()).toMatchObject({ error: { type: "hitl-rejected", reason: "cancelled" } });
  });

  it("gives up together with its question", async () => {
    const { registry, manager, eventBus, contextService, invoke, onQuestion } = await openWithAction();
    // The 20 ms for approvals must win over the default of 60,000 ms, which would outlast the
    // test. The timeoutMs in the result shows which one was used.
    const waitingTimes = { defaultTimeoutMs: 60_000, timeoutsMs: { approval: 20 } };
    registry.setHITLAdapter(
      new ActionRegistryHITLAdapter(manager, eventBus, { contextService }, waitingTimes),
    );
    const asked = Promise.withResolvers<string>();
    onQuestion(({ id }) => asked.resolve(id));
    const expired = vi.fn();
    eventBus.subscribe(HITLEventType.REQUEST_EXPIRED, ({ data }) => expired(data));
    expect(await invoke()).toMatchObject({ error: { type: "hitl-timeout", timeoutMs: 20 } });
    const requestId = await asked.promise;
    // It is not enough that the invocation ends: the question must be recorded as expired and
    // announced as such, so that nobody is still shown it.
    expect(await manager.getRequest(requestId)).toMatchObject({ status: "expired" });
    expect(expired).toHaveBeenCalledWith(expect.objectContaining({ requestId }));
  });
});
