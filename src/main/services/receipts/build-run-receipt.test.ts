import { expect, it } from "vitest";
import { buildRunReceipt, type RunReceiptResult } from "./build-run-receipt.ts";
import type { InvocationReceipt } from "./invocation-receipt.ts";
import type { JournalStep, JournalToolResult } from "./journal-step.ts";
import { toReceiptSummary } from "./receipt-summary.ts";

const config = { runId: "run-1", agentId: "agent-1", vaultId: "vault-1" };

const call = (toolCallId: string, details: Partial<JournalToolResult> = {}): JournalToolResult => ({
  toolCallId,
  toolName: "note_add",
  result: { ok: true },
  error: null,
  durationMs: 5,
  ...details,
});

const step = (details: Partial<JournalStep> = {}): JournalStep => ({
  commitStatus: "committed",
  modelResponse: { latencyMs: 30, toolCalls: [] },
  toolResults: [],
  ...details,
});

const build = (journalSteps: readonly JournalStep[], details: Partial<RunReceiptResult> = {}) =>
  buildRunReceipt(config, {
    outcome: "completed",
    state: { startedAt: 1_000, accumulatedCost: 0.04 },
    journalSteps,
    ...details,
  });

it("has a row for each tool call and each answer, whose costs add up", () => {
  const invocationReceipt: InvocationReceipt = {
    invocationId: "i-1",
    runExecutionId: "run-1",
    actionId: "note.add",
    actorId: "agent-1",
    actorType: "agent",
    surface: "in-app",
    vaultId: null,
    startedAt: 1,
    completedAt: 6,
    durationMs: 5,
    costUsd: 0,
    commitStatus: "committed",
    inputs: { text: "[private]" },
    targetPath: "/home/a",
  };
  const tools = step({
    cost: 0.03,
    modelResponse: { latencyMs: 30, toolCalls: [{ toolCallId: "b", args: { text: "B" } }] },
    toolResults: [
      call("a", { invocationReceipt }),
      call("b", { error: "No such note", result: null }),
      call("c", { result: { blockIds: [4, 7], parent: { blockId: 4 }, id: 9 } }),
    ],
  });
  const run = build([tools, step({ cost: 0.01 })]);
  expect(run).toMatchObject({ actor: { id: "agent-1", type: "agent" }, surface: null, stepCount: 2 });
  expect(run.steps).toMatchObject([
    { stepIndex: 0, actionId: "note.add", cost: 0.03, inputs: { text: "[private]" }, invocationId: "i-1" },
    {
      stepIndex: 1,
      actionId: "note_add",
      cost: 0,
      inputs: { text: "B" },
      outputs: { error: "No such note" },
      errorType: "provider-error",
    },
    { stepIndex: 2, cost: 0, durationMs: 5 },
    { stepIndex: 3, actionId: "model.respond", cost: 0.01, durationMs: 30 },
  ]);
  expect(run.steps[0]).not.toHaveProperty("targetPath");
  expect(run.steps[0]).not.toHaveProperty("vaultId");
  expect(run.changes).toEqual([{ actionId: "note_add" }, { actionId: "note_add", blockIds: [4, 7] }]);
});

it("tells what was undone, and no change that was not kept", () => {
  const entry = (originalToolCallId: string, succeeded: boolean) => ({
    originalStepNumber: 1,
    originalToolCallId,
    succeeded,
  });
  const run = build([step({ commitStatus: "rolled_back", toolResults: [call("a")] })], {
    outcome: "budget_exhausted",
    compensation: { kind: "partial", entries: [entry("a", true), entry("b", false), entry("c", true)] },
  });
  expect(run).not.toHaveProperty("changes");
  expect(run).toMatchObject({
    status: "budget-exceeded",
    compensated: { outcome: "partial", compensatedStepIds: ["1:a", "1:c"] },
  });
  expect(toReceiptSummary(run).compensated).toEqual({ outcome: "partial", stepCount: 2 });
});
