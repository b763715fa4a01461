/*
 * Covers the three parts of retention: the pass that deletes events from a database, the choice of
 * days from environment and settings, and the scheduler that repeats a pass. The database tests
 * hand in a fixed time and the scheduler test fakes the timers, so none of them waits for real
 * time to pass.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { ObservabilityRetentionScheduler } from "./observability-retention-scheduler.ts";
import { resolveRetentionBudget } from "./retention-budget.ts";
import { runObservabilityRetention } from "./run-observability-retention.ts";

const DAY_MS = 86_400_000;
const NOW = 1000 * DAY_MS;
/**
 * Three different numbers, so that a kind of event swept with the days of another one shows up in
 * the counts.
 */
const BUDGET = { lifecycleDays: 3, granularDays: 1, evalDays: 2 };

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

/**
 * The returned row id serves as the event's `seq`, to which a payload can be tied.
 */
function addEvent(connection: QueryConnection, type: string, timestamp: number, source = "agent"): number {
  const sql = `INSERT INTO events (id, timestamp, type, correlation, source, summary)
    VALUES (hex(randomblob(8)), ?, ?, 'run', ?, 'What happened')`;
  return Number(connection.run(sql, timestamp, type, source).lastInsertRowid);
}

const listTypes = (connection: QueryConnection) =>
  connection.all<{ type: string }>("SELECT type FROM events ORDER BY seq").map(({ type }) => type);

it("deletes the events of agents at the age that their kind is kept for, with their payloads", async () => {
  const { connection } = await applicationDatabase("eventstore");
  const keptFor = {
    "agent.eval.score": 2,
    "agent.step.started": 1,
    "agent.model.call": 1,
    "agent.tool.result": 1,
    "agent.context.assembly": 3,
  };
  // Each type gets one event of exactly the age limit, which stays, and one a millisecond older
  // with a payload, which goes.
  for (const [type, days] of Object.entries(keptFor)) {
    addEvent(connection, type, NOW - days * DAY_MS);
    const seq = addEvent(connection, type, NOW - days * DAY_MS - 1);
    connection.run("INSERT INTO event_blobs (event_seq, payload, original_size) VALUES (?, x'00', 1)", seq);
  }
  // A thousand days old, but not from agents, so it has to survive.
  addEvent(connection, "agent.step.started", 0, "import");

  // Five types lose one event each, three of them granular. Each scope needs a single chunk, which
  // makes 3.
  expect(await runObservabilityRetention(() => connection, BUDGET, NOW)).toEqual({
    evalDeleted: 1,
    granularDeleted: 3,
    lifecycleDeleted: 1,
    blobsDeleted: 5,
    chunks: 3,
    hasMore: false,
  });
  expect(listTypes(connection)).toEqual([...Object.keys(keptFor), "agent.step.started"]);
  expect(connection.all("SELECT * FROM event_blobs")).toEqual([]);
  // Five events at the limit and the imported one are left. Had the search index kept the deleted
  // ones, it would find 11.
  expect(connection.all("SELECT * FROM events_fts WHERE events_fts MATCH 'happened'")).toHaveLength(6);
});

it("goes on with the oldest ones where it stopped, also in a file without payloads", async () => {
  const { connection } = await applicationDatabase("eventstore", 1);
  for (let index = 0; index < 5; index++) addEvent(connection, `agent.step.${index}`, 0);
  const sweep = () =>
    runObservabilityRetention(() => connection, BUDGET, NOW, { chunkSize: 2, maxChunksPerScope: 2 });
  // Two chunks of two take 4 of the 5 events, and the fifth makes `hasMore` true. The next sweep
  // ends with a chunk of one, and the last finds nothing and counts no chunk.
  expect(await sweep()).toMatchObject({ granularDeleted: 4, blobsDeleted: 0, chunks: 2, hasMore: true });
  expect(listTypes(connection)).toEqual(["agent.step.4"]);
  expect(await sweep()).toMatchObject({ granularDeleted: 1, chunks: 1, hasMore: false });
  expect(await sweep()).toMatchObject({ granularDeleted: 0, chunks: 0, hasMore: false });
});

// "0", "soon", "" and "-3" give no days, so the setting is asked next. There 2.5 is cut to 2,
// while 0.5 is cut to 0 and leaves the default of 30.
it.each([
  ["14", 30, 14],
  [" 7.5 days", undefined, 7],
  ["0", 2.5, 2],
  ["soon", "45", 45],
  ["", 0.5, 30],
  ["-3", null, 30],
])("keeps events for the days of the environment (%j) or the settings (%j)", (variable, setting, days) => {
  vi.stubEnv("KESTRUNE_OBSERVABILITY_RETENTION_GRANULAR_DAYS", variable);
  const settings = { "observability.retention.agent.granularDays": setting };
  expect(resolveRetentionBudget(settings).granularDays).toBe(days);
});

it("repeats a pass until it is stopped, also one that fails or takes long", async () => {
  // Has to come before the scheduler is made, since its constructor picks up the global timer
  // functions.
  vi.useFakeTimers();
  const run = vi.fn().mockRejectedValueOnce(new Error("The database is locked"));
  const scheduler = new ObservabilityRetentionScheduler({ run, initialDelayMs: 10, intervalMs: 100 });
  scheduler.start();
  scheduler.start();
  await vi.advanceTimersByTimeAsync(10);
  expect(run).toHaveBeenCalledTimes(1);

  // A pass that stays open: 500 ms span several intervals, yet there is one more call, because the
  // next timer is set when the pass has ended.
  const { promise, resolve } = Promise.withResolvers<void>();
  run.mockReturnValueOnce(promise);
  await vi.advanceTimersByTimeAsync(500);
  expect(run).toHaveBeenCalledTimes(2);
  resolve();
  await vi.advanceTimersByTimeAsync(100);
  expect(run).toHaveBeenCalledTimes(3);

  scheduler.stop();
  await vi.advanceTimersByTimeAsync(1000);
  expect(run).toHaveBeenCalledTimes(3);
});
