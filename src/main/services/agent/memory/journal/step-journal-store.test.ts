import { expect, it } from "vitest";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import type { AgentStep } from "./agent-step.ts";
import { type NewAgentRun, StepJournalStore } from "./step-journal-store.ts";

const totalUsage = { promptTokens: 10, completionTokens: 5, totalTokens: 15 };

const run = (runId: string, details: Partial<NewAgentRun> = {}): NewAgentRun => ({
  runId,
  agentId: "archivist",
  threadId: "thread-1",
  vaultId: "vault-1",
  outcome: "",
  budgetConfig: { maxSteps: 5 },
  startedAt: 1_000,
  totalSteps: 0,
  totalCost: 0,
  ...details,
});

const step = (stepNumber: number, details: Partial<AgentStep> = {}): AgentStep => ({
  stepNumber,
  timestamp: "2026-01-02T03:04:05.000Z",
  modelRequest: { model: "m", provider: "p", messageCount: 1, toolsAvailable: [], systemPromptHash: "h" },
  modelResponse: { text: null, toolCalls: [], usage: totalUsage, finishReason: "stop", latencyMs: 7 },
  approvals: {},
  toolResults: [],
  commitStatus: "committed",
  ...details,
});

async function openJournal() {
  const { connection } = await applicationDatabase("memory");
  return { connection, journal: new StepJournalStore(connection) };
}

it("keeps a run with its steps and totals", async () => {
  const { connection, journal } = await openJournal();
  await journal.createRun(run("run-1"));
  expect(await journal.getRun("run-1")).toEqual({
    ...run("run-1", { completedAt: 1_000 }),
    totalUsage: { promptTokens: 0, completionTokens: 0, totalTokens: 0 },
  });

  await journal.appendStep("run-1", step(1));
  expect(connection.get("SELECT approvals, tool_results FROM agent_steps")).toEqual({
    approvals: null,
    tool_results: null,
  });
  await expect(journal.appendStep("run-1", step(1))).rejects.toThrow("UNIQUE");
  await expect(journal.appendStep("unknown", step(1))).rejects.toThrow("FOREIGN KEY");
  expect(await journal.getRunSnapshot("run-1")).toMatchObject({ run: { totalSteps: 1 }, steps: [step(1)] });

  const summary = { totalSteps: 3, totalUsage, totalCost: 0.5 };
  await journal.completeRun("run-1", "completed", {
    ...summary,
    toolCallCount: 0,
    approvalCount: 0,
    durationMs: 1,
  });
  expect(await journal.getRun("run-1")).toMatchObject({ ...summary, outcome: "completed" });

  await journal.createRun(run("run-2", { startedAt: 2_000 }));
  expect(await journal.getRunsByAgent("archivist", { limit: 1 })).toMatchObject([{ runId: "run-2" }]);
  expect(await journal.getRunsByThread("thread-1")).toMatchObject([{ runId: "run-1" }, { runId: "run-2" }]);
});

it("finds the calls that still wait for a decision", async () => {
  const { journal } = await openJournal();
  await journal.createRun(run("run-1"));
  await journal.createRun(run("elsewhere", { threadId: "thread-2" }));
  const toolCalls = ["c1", "c2"].map((toolCallId) => ({
    toolCallId,
    toolName: "note.add",
    args: { text: toolCallId },
  }));
  const asking = step(2, {
    modelResponse: { ...step(2).modelResponse, toolCalls },
    approvals: { unknown: "pending", c1: "approved", c2: "pending" },
  });
  await journal.appendStep("run-1", step(1));
  await journal.appendStep("run-1", asking);
  await journal.appendStep("elsewhere", asking);
  const place = { runId: "run-1", stepNumber: 2, requestedAt: asking.timestamp };
  expect(await journal.getPendingApprovals("thread-1")).toEqual([
    { ...place, toolCallId: "unknown", toolName: "", args: {} },
    { ...place, toolCallId: "c2", toolName: "note.add", args: { text: "c2" } },
  ]);
});

it("keeps neither keys nor files that a tool was called with or answered", async () => {
  const { connection, journal } = await openJournal();
  await journal.createRun(run("run-1"));
  const call = { toolCallId: "c1", toolName: "web.fetch" };
  await journal.appendStep(
    "run-1",
    step(1, {
      modelResponse: { ...step(1).modelResponse, toolCalls: [{ ...call, args: { apiKey: "hunter2" } }] },
      toolResults: [
        { ...call, result: { password: "hunter2", bytes: Buffer.alloc(5) }, error: null, durationMs: 1 },
      ],
    }),
  );
  expect(JSON.stringify(connection.all("SELECT * FROM agent_steps"))).not.toContain("hunter2");
  expect(await journal.getStep("run-1", 1)).toMatchObject({
    toolResults: [{ ...call, result: { bytes: { bytes: 5 } } }],
  });
});
