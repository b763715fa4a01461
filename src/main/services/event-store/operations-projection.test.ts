/*
 * Feeds short event sequences through a test store and compares the row that comes out of the
 * operations table. Every step is published under the same correlation, so each case tells how
 * counting, starting, starting again and ending act upon a single row. The table of cases names
 * the columns that matter to it, and the last test looks at how the data and summary of a start
 * and an end are merged.
 */
import { expect, it } from "vitest";
import { EventStoreReader } from "./event-store-reader.ts";
import { openTestStore } from "./testing/open-test-store.ts";

type Step = readonly [type: string, data?: Record<string, unknown>];

async function operationAfter(...steps: readonly Step[]) {
  // Steps may repeat a type, as those of a restart do; the Set names each type once.
  const { connection, publish, router } = await openTestStore([...new Set(steps.map(([type]) => type))]);
  steps.forEach(([type, data], index) => {
    // The position serves as the timestamp, so an expected started_at of 2 means that the third
    // step started the operation.
    publish(type, data, { correlationId: "c", timestamp: index });
  });
  router.dispose();
  return new EventStoreReader(connection.raw).getOperation("c");
}

// In the first case the stage event finds no row to count in. The start then counts the stored
// events, itself included, which makes 2, and the second stage event makes 3.
it.each<[string, Record<string, unknown> | null, ...Step[]]>([
  [
    "counts what came before its start and what belongs to it",
    { type: "import", status: "running", started_at: 1, event_count: 3 },
    ["import.stage.started"],
    ["import.started"],
    ["import.stage.completed"],
  ],
  [
    "ends with its time and duration",
    { status: "completed", started_at: 0, completed_at: 1, duration_ms: 5, event_count: 2 },
    ["datastore.delete.started"],
    ["datastore.delete.completed", { durationMs: 5 }],
  ],
  [
    "stays cancelled although it fails later",
    { status: "cancelled", completed_at: 1 },
    ["agent.execution.started"],
    ["agent.execution.cancelled"],
    ["agent.execution.failed"],
  ],
  [
    "ends when a chat is stopped in mid-answer",
    { type: "agent.execution", status: "cancelled" },
    ["agent.execution.started"],
    ["agent.stream.aborted"],
  ],
  [
    "runs again when it is started again",
    { status: "running", started_at: 2, completed_at: null },
    ["agent.execution.started"],
    ["agent.execution.failed"],
    ["agent.execution.started"],
  ],
  [
    "is not reopened by another operation's start, but counts it",
    { type: "agent.execution", status: "completed", event_count: 3 },
    ["agent.execution.started"],
    ["agent.execution.completed"],
    ["agent.eval.started"],
  ],
  [
    "goes on as an update when its import has found a datastore to join",
    { type: "update", status: "completed" },
    ["import.started"],
    ["update.started"],
    ["update.completed"],
  ],
  [
    "of the inbox stays completed when a copy of its file comes",
    { type: "inbox.run", status: "completed", started_at: 0 },
    ["inbox.run.started"],
    ["inbox.import.completed"],
    ["inbox.run.started"],
    ["inbox.import.failed"],
  ],
  [
    "of the inbox that has failed begins anew when its file is tried again",
    { type: "inbox.run", status: "completed", started_at: 2 },
    ["inbox.run.started"],
    ["inbox.import.failed"],
    ["inbox.run.started"],
    ["inbox.import.completed"],
  ],
  [
    "of the inbox is cancelled when its import is",
    { type: "inbox.run", status: "cancelled" },
    ["inbox.run.started"],
    ["inbox.import.failed", { reason: "Import cancelled" }],
  ],
  ["needs a start", null, ["import.completed"]],
])("an operation %s", async (_name, expected, ...steps) => {
  const operation = await operationAfter(...steps);
  // Null stands for no row: an end merely updates, so without a start there is nothing to find.
  if (expected) expect(operation).toMatchObject(expected);
  else expect(operation).toBeNull();
});

it("keeps what only the start told", async () => {
  const operation = await operationAfter(
    ["import.started", { importId: "c", datastoreName: "Letters", datastoreId: 7 }],
    ["import.cancelled", { importId: "c", reason: "interrupted" }],
  );
  // The cancellation knows no name, and a summary that says no more than its type does is dropped
  // in favour of the start's.
  expect(operation?.summary).toBe("Letters");
  expect(JSON.parse(operation!.data!)).toEqual({
    importId: "c",
    datastoreName: "Letters",
    datastoreId: 7,
    reason: "interrupted",
  });
});
