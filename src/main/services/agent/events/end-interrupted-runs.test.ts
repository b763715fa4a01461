/*
 * Checks what becomes of runs whose recorded events stop without an end. Each test writes events
 * through the real publisher into a test event store, calls endInterruptedRuns as a new start of
 * the application would, and then reads the run's status from the store and its receipt from a
 * second database. The bus is shared by the publisher, the receipt store and the code under test,
 * so the failure that is published lands in the same store that the status is read from.
 */
import { expect, it } from "vitest";
import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { EventStoreReader } from "../../event-store/event-store-reader.ts";
import { openTestStore } from "../../event-store/testing/open-test-store.ts";
import { buildRunReceipt } from "../../receipts/build-run-receipt.ts";
import { ReceiptStore } from "../../receipts/receipt-store.ts";
import { fixedReceiptDatabase } from "../../receipts/testing/fixed-receipt-database.ts";
import { endInterruptedRuns } from "./end-interrupted-runs.ts";
import { KestruneBusIntegration } from "./kestrune-bus-integration.ts";

const refs = {
  runMode: "live",
  agentVersion: "1",
  promptVersion: "p",
  toolsetVersion: "t",
  releaseSha: "dev",
};
const usage = { promptTokens: 3, completionTokens: 2, totalTokens: 5 };
const startedAt = Date.UTC(2026, 0, 1);

async function start() {
  const { connection, bus } = await openTestStore(Object.values(AgentRunEventType));
  const receipts = await applicationDatabase("agent-receipts");
  const receiptStore = new ReceiptStore(fixedReceiptDatabase(receipts.connection), bus);
  // A clock of its own, one millisecond further with each event, gives the events a fixed order
  // and keeps them clear of the real time.
  let now = startedAt;
  const beginRun = (executionId: string) => {
    const eventBus = { publish: (event: BusEvent) => bus.publish({ ...event, timestamp: now++ }) };
    // Execution and run share one id here, so the same name finds both the operation in the store
    // and the receipt.
    const run = new KestruneBusIntegration({
      eventBus,
      executionId,
      runId: executionId,
      agentId: "agent-1",
      refs,
    });
    const systemPrompt = "x".repeat(20_000);
    run.publishExecutionStarted({ model: "m", toolCount: 1, startedAt: now, systemPrompt, toolNames: [] });
    run.publishContextAssembly({ threadId: "thread-1", vaultId: "vault-1" });
    return run;
  };
  // The real time is the limit, which lies after the starts of the runs above, so none is passed
  // over as too young.
  const endInterrupted = () =>
    endInterruptedRuns({ connect: () => connection.raw, eventBus: bus, receiptStore }, Date.now());
  const statusOf = (runId: string) => new EventStoreReader(connection.raw).getOperation(runId)?.status;
  return { bus, receiptStore, beginRun, endInterrupted, statusOf };
}

const call = (toolCallId: string) => ({
  stepNumber: 1,
  toolName: "note_add",
  toolCallId,
  args: { text: toolCallId },
});

it("tells of a run that was cut off what it did, what it cost and that it did not end by itself", async () => {
  const { beginRun, bus, endInterrupted, receiptStore, statusOf } = await start();
  const failures: unknown[] = [];
  bus.subscribe(AgentRunEventType.EXECUTION_FAILED, ({ data }) => failures.push(data));
  const run = beginRun("run-1");
  // The first step reports its own cost, 0.02, which the receipt must take over.
  const step = { usage, finishReason: "tool-calls", latencyMs: 30, toolCallCount: 2, costUsd: 0.02 };
  run.publishStepFinished({ stepNumber: 1, ...step });
  run.publishToolInvoke(call("a"));
  // The result names the tool "note.add" and no step, the call "note_add" and step 1. Only the
  // call id "a" is the same in both, and the receipt has to show them as one step.
  run.publishEnrichedToolResult({
    stepNumber: null,
    toolName: "note.add",
    toolCallId: "a",
    result: { blockIds: [4] },
    success: true,
    empty: false,
    resultSizeBytes: 9,
    durationMs: 5,
    errorType: null,
    errorMessage: null,
    externalRecordIds: null,
  });
  // This receipt of the single call was kept while the run was going on. The run's receipt must
  // carry its invocation id on, though with the step's cost of 0.02 in place of the 0 given here.
  await receiptStore.saveStandaloneInvocation({
    stepIndex: 0,
    actionId: "note.add",
    actorId: "agent-1",
    cost: 0,
    durationMs: 5,
    inputs: { text: "a" },
    outputs: { blockIds: [4] },
    commitStatus: "committed",
    invocationId: "kept-at-once",
    runExecutionId: "run-1",
  });
  // Step 2 never finishes, so no cost is reported for it. The 0.008 in the receipt has to come
  // from the model and these tokens, and makes the total 0.02 + 0.008 = 0.028.
  const usageOfNext = { inputTokens: 1000, outputTokens: 100 };
  run.publishModelCall({ stepNumber: 2, model: "gpt-5.5", durationMs: 7, usage: usageOfNext });
  // This call gets no result, so the receipt gives it an error as its output.
  run.publishToolInvoke({ ...call("b"), stepNumber: 2 });
  beginRun("run-2").publishExecutionCancelled({ stopCondition: "cancelled" });

  await endInterrupted();
  // A second pass must find nothing left to end; the list of failures below would otherwise hold
  // two.
  await endInterrupted();
  expect([statusOf("run-1"), statusOf("run-2")]).toEqual(["failed", "cancelled"]);
  expect(failures).toMatchObject([{ runId: "run-1", error: { code: "INTERRUPTED" }, stepCount: 2, refs }]);
  expect((await receiptStore.get("run-1"))?.toRecord()).toMatchObject({
    actor: { id: "agent-1" },
    vaultId: "vault-1",
    status: "failed-transient",
    cost: 0.028,
    agentVersion: "1",
    changes: [{ actionId: "note.add", blockIds: [4] }],
    steps: [
      {
        actionId: "note.add",
        inputs: { text: "a" },
        outputs: { blockIds: [4] },
        cost: 0.02,
        invocationId: "kept-at-once",
      },
      { inputs: { text: "b" }, outputs: { error: "The application ended before this did" }, cost: 0.008 },
    ],
  });
  // A run with an end of its own gets no receipt from here.
  expect(await receiptStore.get("run-2")).toBeUndefined();
});

it("knows of a tool that it has ended, however much it has found", async () => {
  const { beginRun, endInterrupted, receiptStore } = await start();
  const run = beginRun("run-1");
  run.publishToolInvoke(call("a"));
  run.publishEnrichedToolResult({
    stepNumber: null,
    toolName: "note.find",
    toolCallId: "a",
    result: "x".repeat(1_100_000),
    success: true,
    empty: false,
    resultSizeBytes: 1_100_000,
    durationMs: 5,
    errorType: null,
    errorMessage: null,
    externalRecordIds: null,
  });
  beginRun("run-2").publishExecutionCancelled({ stopCondition: "cancelled" });
  await endInterrupted();
  expect((await receiptStore.get("run-1"))?.toRecord()).toMatchObject({
    changes: [{ actionId: "note.find" }],
    steps: [{ actionId: "note.find", durationMs: 5 }],
  });
});

it("leaves a run alone that waits for an answer", async () => {
  const { beginRun, endInterrupted, receiptStore, statusOf } = await start();
  beginRun("run-1").publishStepFinished({
    stepNumber: 1,
    usage,
    finishReason: "tool-calls",
    latencyMs: 3,
    toolCallCount: 1,
    costUsd: 0,
  });
  // The receipt starts at the very moment of the run's first event. An equal start already counts
  // as belonging to this run, so the run is left alone.
  const result = { state: { startedAt, accumulatedCost: 0 }, journalSteps: [] };
  const config = { runId: "run-1", agentId: "agent-1", vaultId: "vault-1" };
  await receiptStore.save(buildRunReceipt(config, { outcome: "awaiting_approval", ...result }));
  await endInterrupted();
  // No failure was published, and the receipt still says that the run waits.
  expect(statusOf("run-1")).toBe("running");
  expect((await receiptStore.getSummary("run-1"))?.status).toBe("awaiting-approval");
});
