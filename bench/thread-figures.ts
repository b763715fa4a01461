// A conversation with a thousand answers, whose records hold forty megabytes. Its figures must be there at once, and asking
// again while nothing has changed must cost next to nothing.
import { rmSync } from "node:fs";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { initializeDatabaseInfrastructure } from "../src/main/database/initialize-database-infrastructure.ts";
import type { AgentStep } from "../src/main/services/agent/memory/journal/agent-step.ts";
import { StepJournalStore } from "../src/main/services/agent/memory/journal/step-journal-store.ts";
import { openMemoryStores } from "../src/main/services/agent/memory/open-memory-stores.ts";
import { ThreadMetricsService } from "../src/main/services/observability/metrics/thread-metrics-service.ts";
import { buildRunReceipt } from "../src/main/services/receipts/build-run-receipt.ts";
import { ReceiptStore } from "../src/main/services/receipts/receipt-store.ts";
import { fixedReceiptDatabase } from "../src/main/services/receipts/testing/fixed-receipt-database.ts";
import { reportAgainstGoal } from "./support/report-against-goal.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

/**
 * These make 4000 steps. Each has an answer of 10,000 characters and a tool result of 9996, as
 * `repeat` rounds 1666.67 down to 1666 times six characters.
 */
const RUNS = 1_000;
const STEPS = 4;
const STEP_CHARS = 10_000;
const GOAL_MS = 100;
const GOAL_AGAIN_MS = 1;

OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
const infrastructure = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
const { connectionManager, migrationManager } = infrastructure;
// The tables must exist before the stores below are opened on these databases.
for (const type of ["memory", "agent-receipts", "eventstore"])
  await migrationManager.migrate(`${type}.db`, type);
/**
 * The names on the left follow the order of the file names. Destructuring an array leaves the
 * types possibly undefined, hence the later exclamation marks.
 */
const [memory, receipts, events] = ["memory.db", "agent-receipts.db", "eventstore.db"].map((name) =>
  connectionManager.getConnection(name),
);
const { threadManager } = openMemoryStores(memory!);
const stepJournalStore = new StepJournalStore(memory!);
const receiptStore = new ReceiptStore(fixedReceiptDatabase(receipts!));

/**
 * Each step carries exactly one tool result, on which the expected total below rests. The
 * timestamps lie a millisecond apart, in the order of the step numbers.
 */
const step = (stepNumber: number, startedAt: number): AgentStep => ({
  stepNumber,
  timestamp: new Date(startedAt + stepNumber).toISOString(),
  approvals: {},
  modelRequest: {
    model: "gpt-5.5",
    provider: "openai",
    messageCount: 3,
    toolsAvailable: [],
    systemPromptHash: "",
  },
  modelResponse: {
    text: "What the notes say. ".repeat(STEP_CHARS / 20),
    toolCalls: [],
    finishReason: "stop",
    usage: { promptTokens: 900, completionTokens: 100, totalTokens: 1000 },
    latencyMs: 800,
  },
  toolResults: [
    {
      toolCallId: `c${stepNumber}`,
      toolName: "vault.search.lexical",
      error: null,
      durationMs: 5,
      result: "found ".repeat(STEP_CHARS / 6),
    },
  ],
  commitStatus: "committed",
});

try {
  const { id: threadId } = await threadManager.create({ agentId: "archivist", vaultId: "v", title: "Plans" });
  for (let number = 0; number < RUNS; number++) {
    const runId = `run-${number}`;
    // Runs start a minute apart and end after five seconds, so they never overlap and have a clear
    // order.
    const startedAt = Date.UTC(2026, 0, 1) + number * 60_000;
    const steps = Array.from({ length: STEPS }, (_, index) => step(index + 1, startedAt));
    await stepJournalStore.createRun({
      runId,
      agentId: "archivist",
      threadId,
      vaultId: "v",
      outcome: "completed",
      budgetConfig: {},
      startedAt,
      completedAt: startedAt + 5000,
      totalSteps: 0,
      totalCost: 0.01,
    });
    // Awaited one by one, so that the journal receives the steps in their order.
    for (const each of steps) await stepJournalStore.appendStep(runId, each);
    const state = { startedAt, accumulatedCost: 0.01 };
    // The receipt is built from the same steps as the journal, so both databases tell of the same
    // calls.
    const result = { outcome: "completed", state, journalSteps: steps } as const;
    await receiptStore.save(buildRunReceipt({ runId, vaultId: "v", agentId: "archivist" }, result));
  }
  // Takes the paths of the database files rather than the open connections, and is therefore
  // closed separately below.
  const metrics = new ThreadMetricsService({
    memoryDbPath: memory!.raw.name,
    receiptsDbPath: receipts!.raw.name,
    eventstoreDbPath: events!.raw.name,
  });
  await reportAgainstGoal(
    `figures of ${RUNS} runs`,
    async () => {
      // Changes the conversation before each reading, so that figures kept from the last time no
      // longer apply and have to be worked out anew. The title grows by a dot each time, and this
      // small write is part of the measured time.
      memory!.run("UPDATE agent_threads SET title = title || '.'");
      // 1000 runs of 4 steps must give 4000 calls. A fast answer that leaves out runs would
      // otherwise pass for a good one.
      if (metrics.getDashboard(threadId).tools.totalToolCalls !== RUNS * STEPS)
        throw new Error("Calls are lost");
    },
    GOAL_MS,
  );
  // Nothing is written between these calls, in contrast to the measurement above, which is why the
  // goal is a hundredth of the other.
  await reportAgainstGoal("the same again", async () => metrics.getDashboard(threadId), GOAL_AGAIN_MS);
  metrics.close();
} finally {
  // The connections are closed before the folder with their files is removed, whether or not the
  // measurement succeeded.
  await connectionManager.closeAllConnections();
  infrastructure.quotaEnforcer.destroy();
  rmSync(folder, { recursive: true });
}
