/*
 * Fills databases with made-up runs of one conversation, so that tests can read them back.
 * openThreadRecords opens the databases, inserts the thread and returns addRun. That function
 * turns each attempt of a run into steps, a receipt and a usage record, then writes only the last
 * attempt to the journal. It must be called inside a running test, because it registers the
 * closing of the jobs database with onTestFinished.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { onTestFinished } from "vitest";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { addUsage } from "../../agent/engine/steps/model-call/normalize-model-usage.ts";
import { describeUsage } from "../../agent/engine/turns/describe-usage.ts";
import type { RunUsage } from "../../agent/events/run-moments.ts";
import { createJobTables } from "../../agent/jobs/create-job-tables.ts";
import { RunArtifactStore } from "../../agent/jobs/run-artifact-store.ts";
import { NO_USAGE } from "../../agent/memory/journal/agent-run.ts";
import type { AgentStep } from "../../agent/memory/journal/agent-step.ts";
import { StepJournalStore } from "../../agent/memory/journal/step-journal-store.ts";
import { buildRunReceipt, type RunOutcome } from "../../receipts/build-run-receipt.ts";
import { ReceiptStore } from "../../receipts/receipt-store.ts";
import { fixedReceiptDatabase } from "../../receipts/testing/fixed-receipt-database.ts";

/**
 * One model call of a run, which toStep turns into one step. An omitted model or provider gets a
 * default there, while an explicit null stays null.
 */
export interface TestCall {
  readonly model?: string | null;
  readonly provider?: string | null;
  /**
   * [100, 20] gives a total of 120 with 0 cached. Cached tokens are never added to the total.
   */
  readonly tokens?: readonly [prompt: number, completion: number, cached?: number];
  /**
   * Has no default: when omitted, the step carries undefined despite its declared number type.
   */
  readonly latencyMs?: number;
  readonly cost?: number;
  /** With the error of those that failed. */
  readonly tools?: Readonly<Record<string, string | null>>;
  readonly isRolledBack?: boolean;
}

export interface TestRun {
  readonly outcome?: RunOutcome;
  readonly calls?: readonly TestCall[];
  /** Begins at this minute and takes a minute. */
  readonly minute?: number;
  /** What was tried before, of which only receipts tell. */
  readonly earlierAttempts?: readonly (readonly TestCall[])[];
  /**
   * False withholds the receipts and usage records of all attempts, while the journal is still
   * written.
   */
  readonly leavesReceipt?: boolean;
}

const MINUTE_MS = 60_000;
/**
 * A run with minute 3 starts 180,000 ms after this moment.
 */
const START = Date.UTC(2026, 0, 1);

/** The databases of conversations, with one thread "t" whose runs are written as the assistant writes them. */
export async function openThreadRecords() {
  // The results keep the order of the names, so the names and the destructured variables must be
  // changed together.
  const [memory, receipts, events] = await Promise.all(
    ["memory", "agent-receipts", "eventstore"].map(
      async (type) => (await applicationDatabase(type)).connection,
    ),
  );
  const journal = new StepJournalStore(memory!);
  const receiptStore = new ReceiptStore(fixedReceiptDatabase(receipts!));
  // The ids here are the ones addRun writes, so its runs belong to this thread.
  memory!.run(
    `INSERT INTO agent_threads (id, vault_id, title, creator_agent_id, created_at, updated_at)
     VALUES ('t', 'v', 'Herbs', 'a', '2026-01-01', '2026-01-01')`,
  );
  const jobs = new QueryConnection(new Database(join(tempFolder(), "jobs.db")));
  onTestFinished(() => void jobs.raw.close());
  createJobTables(jobs);
  // With enforcement off, SQLite accepts usage rows even if the rows they refer to were never
  // inserted.
  jobs.raw.pragma("foreign_keys = OFF");
  const usage = new RunArtifactStore(jobs);
  const addRun = async (runId: string, run: TestRun = {}) => {
    const { outcome = "completed", calls = [], minute = 0, earlierAttempts = [], leavesReceipt = true } = run;
    const startedAt = START + minute * MINUTE_MS;
    // The run's own calls come last, after the earlier attempts. Without any calls there is still
    // one attempt, with no steps.
    const attempts = [...earlierAttempts, calls].map((attempt) => attempt.map(toStep(startedAt)));
    for (const [index, journalSteps] of attempts.entries()) {
      // Attempts start one millisecond apart, so a third attempt begins 2 ms after the first and
      // their order can be told.
      const state = { startedAt: startedAt + index, accumulatedCost: sumCosts(journalSteps) };
      const receipt = buildRunReceipt(
        { runId, vaultId: "v", agentId: "a" },
        { outcome, state, journalSteps },
      );
      if (!leavesReceipt) continue;
      await receiptStore.save(receipt);
      // Only these fields are filled in, hence the cast to never below. The usage is the sum over
      // this attempt's steps.
      const result = {
        journalSteps,
        state: { accumulatedCost: 0, accumulatedUsage: sumUsage(journalSteps) },
      };
      const taken = describeUsage({ executionId: runId, threadId: "t", result: result as never });
      // An attempt for which describeUsage gives nothing, or no provider, leaves no usage record.
      if (taken?.provider) await usage.recordUsage(taken);
    }
    // The list can't be empty, since the run's own calls are always added to it, even as an empty
    // attempt.
    const steps = attempts.at(-1)!;
    const totals = { totalSteps: steps.length, totalCost: sumCosts(steps) };
    // The run has to exist before its steps are appended. Its cost counts the last attempt alone:
    // an earlier attempt of 0.2 and a last one of 0.5 give 0.5.
    await journal.createRun({
      runId,
      agentId: "a",
      threadId: "t",
      vaultId: "v",
      outcome,
      budgetConfig: {},
      startedAt,
      ...totals,
      totalSteps: 0,
      completedAt: startedAt + MINUTE_MS,
    });
    // Awaited one by one, so that the steps are stored in the order of their numbers.
    for (const step of steps) await journal.appendStep(runId, step);
  };
  return {
    memory: memory!,
    receipts: receipts!,
    events: events!,
    receiptStore,
    addRun,
    paths: {
      memoryDbPath: memory!.raw.name,
      receiptsDbPath: receipts!.raw.name,
      eventstoreDbPath: events!.raw.name,
      jobsDbPath: jobs.raw.name,
    },
  };
}

const sumCosts = (steps: readonly { readonly cost: number }[]): number =>
  steps.reduce((sum, { cost }) => sum + cost, 0);

/**
 * Starts from NO_USAGE, so an attempt without steps yields that value instead of making reduce
 * throw.
 */
const sumUsage = (steps: readonly AgentStep[]): RunUsage =>
  steps.map(({ modelResponse }) => modelResponse.usage).reduce(addUsage, NO_USAGE);

/**
 * Takes the start first, so that the result can be passed straight to map. Steps are numbered from
 * 1 but timed from 0: the third call is step 3, stamped 2 seconds after the start.
 */
const toStep =
  (startedAt: number) =>
  (call: TestCall, index: number): AgentStep & { readonly cost: number } => {
    const { model = "gpt-5.5", provider = "openai", latencyMs, cost = 0, tools = {} } = call;
    const [promptTokens, completionTokens, cachedTokens = 0] = call.tokens ?? [0, 0];
    const totalTokens = promptTokens + completionTokens;
    return {
      stepNumber: index + 1,
      timestamp: new Date(startedAt + index * 1000).toISOString(),
      cost,
      modelRequest: {
        model,
        provider,
        messageCount: 1,
        toolsAvailable: [],
        systemPromptHash: "",
      } as AgentStep["modelRequest"],
      modelResponse: {
        text: "Basil",
        toolCalls: [],
        finishReason: "stop",
        latencyMs: latencyMs as number,
        usage: { promptTokens, completionTokens, totalTokens, cachedTokens },
      },
      approvals: {},
      toolResults: Object.entries(tools).map(([toolName, error]) => ({
        toolCallId: `${toolName}-${index}`,
        toolName,
        result: "found",
        error,
        durationMs: 10,
      })),
      commitStatus: call.isRolledBack ? "rolled_back" : "committed",
    };
  };
