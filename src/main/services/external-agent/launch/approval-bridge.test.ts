/*
 * Runs the bridge against a real approval manager and event bus, and checks each way a question
 * can end: answered, cancelled with its run, timed out or expired. The tests start listening for
 * the question, let the bridge ask, wait until the question exists and then act on it through the
 * manager. Where the bridge gives up, they also check that no pending question is left behind.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { HITLEventType } from "../../../../../shared/agent/hitl-event-type.ts";
import type { HITLRequest } from "../../../../../shared/agent/hitl-request.ts";
import { openApprovals } from "../../agent/approvals/testing/open-approvals.ts";
import { ExternalRuntimeApprovalBridge } from "./external-runtime-approval-bridge.ts";

const ADA = { contextId: "context-1", actorId: "ada", actorType: "user" } as const;
const QUESTION = { title: "Which one?", description: "There are two.", approvalKind: "user_input" };

async function openBridge() {
  const { manager, answer, eventBus } = await openApprovals();
  const parts = { executionId: "run-1", threadId: "thread-1", requestedBy: ADA, respondTo: ADA, eventBus };
  const bridge = new ExternalRuntimeApprovalBridge({ ...parts, hitlManager: manager });
  // Has to be called before the bridge asks, because it hears only of questions created after it
  // has subscribed.
  const nextQuestion = () =>
    new Promise<HITLRequest>((resolve) => {
      const stop = eventBus.subscribe(HITLEventType.REQUEST_CREATED, ({ data }) => {
        stop();
        // The bridge itself hears of its question a moment later.
        setImmediate(() => resolve((data as { request: HITLRequest }).request));
      });
    });
  return { answer, bridge, eventBus, manager, nextQuestion, parts };
}

it("waits for the answer to its own question", async () => {
  const { answer, bridge, nextQuestion } = await openBridge();
  const ask = async (details: object) => {
    const question = nextQuestion();
    const result = bridge.requestApproval({ ...QUESTION, ...details });
    return { request: await question, result };
  };
  // Both questions are open at once and are answered in reverse order, so a bridge that took any
  // answer for its own would give the first caller "Neither".
  const first = await ask({ inputData: { label: "Name" } });
  const second = await ask({ selectionData: { options: [{ id: "a", label: "A", value: 1 }] } });
  expect(first.request).toMatchObject({
    type: "input",
    metadata: { approvalKind: "user_input", threadId: "thread-1" },
  });
  expect(second.request.type).toBe("selection");
  await answer(second.request, false, { comment: "Neither" });
  expect(await second.result).toEqual({ status: "rejected", reason: "Neither" });
  await answer(first.request, true, { data: { inputValue: "Ben" } });
  expect(await first.result).toEqual({ status: "approved", data: { inputValue: "Ben" } });
});

it("stops waiting when the run is cancelled, also while it still asks", async () => {
  const { bridge, eventBus, manager, nextQuestion, parts } = await openBridge();
  const question = nextQuestion();
  const result = bridge.requestApproval(QUESTION);
  await question;
  await manager.cancelRequestsByExecution("run-1");
  expect(await result).toEqual({ status: "cancelled", reason: "cancelled" });

  // Cancels the run while the bridge is still waiting for an id. The first question is cancelled
  // with the run, but the second is created afterwards, so no cancellation of the run reaches it.
  // The bridge gets the id of that second one and has to remember that the run is over.
  const createRequest: typeof manager.createRequest = async (asked) => {
    await manager.createRequest(asked);
    await manager.cancelRequestsByExecution("run-1");
    return manager.createRequest(asked);
  };
  // The methods are bound because they are called on this object instead of on the manager.
  const hitlManager = {
    createRequest,
    cancelRequest: manager.cancelRequest.bind(manager),
    expireRequest: manager.expireRequest.bind(manager),
    getRequest: manager.getRequest.bind(manager),
  };
  const early = new ExternalRuntimeApprovalBridge({ ...parts, eventBus, hitlManager });
  expect(await early.requestApproval(QUESTION)).toMatchObject({ status: "cancelled" });
  // Empty only if the bridge has withdrawn the late question itself.
  expect(await manager.queryRequests({ status: "pending" })).toEqual([]);
});

it("gives up after its time", async () => {
  const { bridge, manager } = await openBridge();
  const waited = await bridge.requestApproval({ ...QUESTION, timeoutMs: 20 });
  expect(waited).toEqual({ status: "timed-out", timeoutMs: 20 });
  // Giving up must also close the question in the manager, or the user could still answer it.
  expect(await manager.queryRequests({ status: "pending" })).toEqual([]);
});

it("hears that its question has expired while the computer slept", async () => {
  const { bridge, manager, nextQuestion } = await openBridge();
  // Only the date is faked. The bridge's timer runs in real time and doesn't fire during the test,
  // so the result can come only from the news of the expiry.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const question = nextQuestion();
  const result = bridge.requestApproval(QUESTION);
  await question;
  // One hour, well past the ten minutes that a question gets by default.
  vi.setSystemTime(Date.now() + 3_600_000);
  await manager.checkExpiredRequests();
  expect(await result).toMatchObject({ status: "timed-out" });
});
