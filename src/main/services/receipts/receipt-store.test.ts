/*
 * Exercises ReceiptStore on a connection with the schema of the receipts database. The helpers
 * step() and run() build small valid records whose fields each test overrides, and openStore()
 * supplies the store, its connection and a list that collects the published events. Most checks
 * read back through the store itself; the last test looks at the stored row by SQL, because there
 * the text in the cells is what matters. Duplicates are expected to reach the caller as rejections
 * that mention UNIQUE.
 */
import { describe, expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { applicationDatabase } from "../../database/testing/application-database.ts";
import { ReceiptStore } from "./receipt-store.ts";
import type { RunRecord, StepReceipt } from "./run-record.ts";
import { fixedReceiptDatabase } from "./testing/fixed-receipt-database.ts";

/**
 * The details are spread last, so they win over the defaults.
 */
const step = (stepIndex: number, details: Partial<StepReceipt> = {}): StepReceipt => ({
  stepIndex,
  actionId: "vault.search.lexical",
  actorId: "agent-1",
  cost: 0.01,
  durationMs: 20,
  commitStatus: "committed",
  ...details,
});

/**
 * stepCount does not follow from the steps given: it stays 1 unless a test overrides it.
 */
const run = (details: Partial<RunRecord> = {}): RunRecord => ({
  runId: "run-1",
  actor: { id: "agent-1", type: "agent" },
  surface: null,
  vaultId: "vault-1",
  status: "completed",
  cost: 0.02,
  duration: 100,
  stepCount: 1,
  startedAt: 1000,
  completedAt: 1100,
  steps: [],
  ...details,
});

/**
 * The subscription is made before the store exists, so no event of a test is missed.
 */
async function openStore() {
  const bus = new CentralEventBus();
  const events: unknown[] = [];
  bus.subscribe("agent.receipt.persisted", ({ data }) => events.push(data));
  const { connection } = await applicationDatabase("agent-receipts");
  return { store: new ReceiptStore(fixedReceiptDatabase(connection), bus), connection, events };
}

describe("ReceiptStore", () => {
  it("gives a run back as it was, and tells of it", async () => {
    const { store, events } = await openStore();
    const record = run({
      surface: "in-app",
      trajectoryMatch: false,
      inputs: { query: "tax" },
      changes: [{ actionId: "note.add", blockIds: [4] }],
      compensated: { outcome: "partial", compensatedStepIds: ["1:a", "2:b"] },
      steps: [
        step(0, { outputs: { hits: 2 }, staleContent: true, hitlOutcome: { resolvedAs: "approved" } }),
        step(1, { commitStatus: "rolled_back", gate: "execution", errorType: "provider-error" }),
      ],
    });
    // runMode has no column. It shows up in the refs of the event, but not in the record that is
    // read back.
    await store.save({ ...record, runMode: "live" });
    expect((await store.get("run-1"))?.toRecord()).toEqual(record);
    expect(await store.getRunHeader("run-1")).toEqual({
      runId: "run-1",
      vaultId: "vault-1",
      actor: { id: "agent-1", type: "agent" },
    });
    const summary = await store.getSummary("run-1");
    // The two ids of compensated steps are reduced to their number.
    expect(summary).toMatchObject({ compensated: { outcome: "partial", stepCount: 2 } });
    expect(summary).not.toHaveProperty("inputs");
    expect(events).toMatchObject([
      { runId: "run-1", "kestrune.run.cost_usd": 0.02, refs: { runMode: "live" } },
    ]);
  });

  it("adds a later attempt at a run, but refuses the same one twice", async () => {
    const { store } = await openStore();
    await store.save(run({ status: "failed-transient", steps: [step(0), step(1)] }));
    // Starts at 5000, later than the 1000 of the first attempt, and so counts as another attempt
    // at the same run.
    const retry = run({ startedAt: 5000, completedAt: 5200, duration: 200, steps: [step(0, { cost: 1 })] });
    await store.save(retry);
    // By now the stored start is 5000 too. The attempt is no longer later, so it goes to the plain
    // insert and meets the run's existing id.
    await expect(store.save(retry)).rejects.toThrow("UNIQUE");
    const record = (await store.get("run-1"))?.toRecord();
    // The cost is 0.02 + 0.02 from the runs, whatever their steps cost; the duration is 100 + 200;
    // and stepCount is 1 + 1, although three steps are stored.
    expect(record).toMatchObject({ status: "completed", cost: 0.04, duration: 300, stepCount: 2 });
    // The retry's step 0 moves behind the steps 0 and 1 of the first attempt and becomes 2.
    expect(record?.steps.map(({ stepIndex, cost }) => [stepIndex, cost])).toEqual([
      [0, 0.01],
      [1, 0.01],
      [2, 1],
    ]);
  });

  it("leaves nothing of a run whose steps can't be stored", async () => {
    const { store, events } = await openStore();
    // Both steps claim index 0. The run's row is inserted before them, so it has to vanish with
    // the transaction.
    await expect(store.save(run({ steps: [step(0), step(0)] }))).rejects.toThrow("UNIQUE");
    expect(await store.get("run-1")).toBeUndefined();
    expect(events).toEqual([]);
  });

  it("finds runs by what is asked, the newest first", async () => {
    const { store } = await openStore();
    for (const [index, status] of (["completed", "cancelled", "completed"] as const).entries()) {
      // The index serves as the start time, which makes run-2 the newest.
      await store.save(run({ runId: `run-${index}`, status, startedAt: index, steps: [step(0)] }));
    }
    const found = async (...query: Parameters<ReceiptStore["query"]>) =>
      (await store.query(...query))
        .map((each) => each.toRecord())
        .map(({ runId, steps }) => [runId, steps.length]);
    expect(await found()).toEqual([
      ["run-2", 1],
      ["run-1", 1],
      ["run-0", 1],
    ]);
    // run-0 matches as well, but the limit keeps only the newest.
    expect(await found({ status: "completed", since: 0, limit: 1 })).toEqual([["run-2", 1]]);
    // A limit of 0 means no runs, not the absence of a limit.
    expect(await found({ limit: 0 })).toEqual([]);
    expect(await found({ actorId: "agent-2" })).toEqual([]);
  });

  it("keeps single invocations apart from runs", async () => {
    const { store } = await openStore();
    await store.saveStandaloneInvocation(step(0, { invocationId: "one" }));
    await expect(store.saveStandaloneInvocation(step(0, { invocationId: "one" }))).rejects.toThrow("UNIQUE");
    // The receipt is stored, but a lookup by invocation covers only rows that belong to a run.
    expect(await store.getAllByInvocationId("one")).toBeUndefined();
    expect(await store.query()).toEqual([]);

    // Inside a run, two steps may share an invocation, and gaps between the indexes are kept.
    await store.save(run({ steps: [step(2, { invocationId: "two" }), step(5, { invocationId: "two" })] }));
    expect(await store.getAllByInvocationId("two")).toMatchObject({
      runId: "run-1",
      steps: [{ stepIndex: 2 }, { stepIndex: 5 }],
    });
    expect(await store.getByInvocationId("two")).toMatchObject({ step: { stepIndex: 2 } });
  });

  it("makes the receipt that an action has left early a step of its run", async () => {
    const { store } = await openStore();
    // Only this early receipt knows the byte count and the path; the run's step below lacks both.
    const early = step(0, { invocationId: "one", byteCount: 5, targetPath: "/a.txt" });
    await store.saveStandaloneInvocationDurably(early);
    await store.save(run({ steps: [step(0, { invocationId: "one", cost: 2 }), step(1)] }));
    // The cost comes from the run's step, the byte count and path from the early receipt, and
    // there is still only one row for the invocation.
    expect((await store.get("run-1"))?.toRecord().steps).toMatchObject([
      { stepIndex: 0, invocationId: "one", cost: 2, byteCount: 5, targetPath: "/a.txt" },
      { stepIndex: 1 },
    ]);
  });

  it("stores neither secrets nor bytes nor endless texts", async () => {
    const { store, connection } = await openStore();
    const circular: Record<string, unknown> = {
      apiKey: "sk-1",
      file: Buffer.alloc(1e6),
      count: 5n,
      error: new Error("No space"),
    };
    // The loop to itself and the bigint would each make a plain JSON.stringify throw.
    circular.self = circular;
    await store.saveStandaloneInvocation(step(0, { inputs: circular, outputs: "x".repeat(1e6) }));
    const row = connection.get<{ inputs: string; outputs: string }>("SELECT * FROM action_invocations")!;
    expect(JSON.parse(row.inputs)).toEqual({
      apiKey: "[secret]",
      file: { omitted: "raw bytes", bytes: 1e6 },
      count: "5",
      error: expect.objectContaining({ message: "No space" }),
      self: "[Circular]",
    });
    // The two extra bytes are the quotes that JSON puts around the text.
    expect(JSON.parse(row.outputs)).toMatchObject({ bytes: 1e6 + 2, sha256: expect.any(String) });
  });
});
