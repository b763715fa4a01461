/*
 * Checks the filters, paging, text search and lists of operations against an event database that
 * is opened anew for each test. Rows are added directly, without router or writer, so each test
 * decides on sequence numbers, times and JSON itself.
 */
import { beforeEach, expect, it } from "vitest";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { addRow } from "../../database/testing/add-row.ts";
import { applicationDatabase } from "../../database/testing/application-database.ts";
import type { QueryEventsRequest } from "./event-records.ts";
import { compileFilter, EventStoreQuery } from "./event-store-query.ts";
import { EventStoreReader } from "./event-store-reader.ts";

let connection: QueryConnection;

beforeEach(async () => {
  ({ connection } = await applicationDatabase("eventstore"));
});

/**
 * Event 2 happens at 2000 ms, event 3 at 3000 ms and so on, which the time range below relies on.
 * Objects and arrays are stored as JSON text.
 */
function add(seq: number, fields: Record<string, unknown>): void {
  const event = {
    seq,
    id: String(seq),
    timestamp: seq * 1000,
    type: "note.saved",
    correlation: "c",
    source: "notes",
  };
  const json = Object.entries(fields).map(([name, value]) => [
    name,
    typeof value === "object" ? JSON.stringify(value) : value,
  ]);
  // The given fields come last and so replace the defaults, as `source` does for event 2.
  addRow(connection, "events", { ...event, summary: "Saved", ...Object.fromEntries(json) });
}

const find = (request: QueryEventsRequest) =>
  new EventStoreQuery(connection.raw).query(request).events.map(({ seq }) => seq);

// An empty list of types becomes `1 = 0` and finds nothing, while a missing type sets no
// condition. Both ends of a time range belong to it, so 2000 to 3000 gives events 2 and 3. With
// `empty: false`, events without that field count as well, because COALESCE turns their NULL into
// 0.
it.each<[number[], QueryEventsRequest]>([
  [[1, 2, 3, 4, 5, 6], {}],
  [[2], { source: "agent" }],
  [[1, 2], { type: ["agent.tool.result", "agent.tool.invoke"] }],
  [[], { type: [] }],
  [[1, 3, 4, 5], { threadId: "t" }],
  [[2], { runId: "r", runMode: "live" }],
  [[2], { empty: true, type: "agent.tool.result" }],
  [[1, 3, 4, 5, 6], { empty: false }],
  [[2, 3], { timeRange: { from: 2000, to: "1970-01-01T00:00:03Z" } }],
  [[], { correlationId: "' OR 1 = 1 --" }],
])("finds %j for %o", (expected, request) => {
  add(1, { type: "agent.tool.invoke", refs: { threadId: "t" }, data: { "kestrune.tool.empty": false } });
  add(2, {
    type: "agent.tool.result",
    source: "agent",
    refs: { runId: "r", runMode: "live" },
    data: { "kestrune.tool.empty": true },
  });
  // This event and the next two carry the thread in the three places in `data` that are searched
  // beside `refs`.
  add(3, { data: { threadId: "t" } });
  add(4, { data: { receipt: { threadId: "t" } } });
  add(5, { data: { context: { threadId: "t" } } });
  // A list has no `threadId`, so extracting it gives NULL: the event is missing for the thread but
  // found by `empty: false`.
  add(6, { data: ["t"] });
  expect(find(request)).toEqual(expected);
});

it("pages through events and shows them as records", () => {
  // Event 55 holds a list where a record belongs, and is expected to come out with empty `data`.
  for (let seq = 1; seq <= 55; seq += 1) add(seq, seq === 55 ? { data: [1] } : {});
  const query = new EventStoreQuery(connection.raw);
  // 20 skipped and 20 shown make 40, which is below 55, so more follow.
  expect(query.query({ limit: 20, offset: 20 })).toMatchObject({ totalCount: 55, hasMore: true });
  const last = query.query({ limit: 20, offset: 40 });
  expect([last.events.length, last.hasMore]).toEqual([15, false]);
  expect(last.events.at(-1)).toEqual({
    seq: 55,
    type: "note.saved",
    source: "notes",
    correlationId: "c",
    timestamp: "1970-01-01T00:00:55.000Z",
    refs: {},
    data: {},
    summary: "Saved",
  });
});

it("finds the events of a thread, a run or an action without reading all others", () => {
  for (const request of [{ threadId: "t" }, { actionId: "a" }, { runMode: "live" }]) {
    const { where, parameters } = compileFilter(request);
    // SQLite only explains its plan here, so the table can be empty. "SCAN events" would mean
    // going through all of it.
    const plan = connection.all(`EXPLAIN QUERY PLAN SELECT * FROM events ${where}`, ...parameters);
    expect(JSON.stringify(plan)).not.toContain("SCAN events");
  }
});

it("searches the text of events and lists the latest operations", () => {
  add(1, { summary: "Letters imported" });
  add(2, { data: { note: "letters" } });
  add(3, {});
  const reader = new EventStoreReader(connection.raw);
  // Event 1 matches by its summary and event 2 by its data. They come by rank, so they are sorted
  // before comparing.
  expect(
    reader
      .searchEvents("letters")
      .map(({ seq }) => seq)
      .sort(),
  ).toEqual([1, 2]);
  expect(reader.getRecentEvents(2).map(({ seq }) => seq)).toEqual([3, 2]);

  const operation = { type: "import", status: "running", vault_id: "v" };
  addRow(connection, "operations", { ...operation, correlation: "old", started_at: 1 });
  addRow(connection, "operations", { ...operation, correlation: "new", started_at: 2 });
  addRow(connection, "operations", { ...operation, correlation: "other", started_at: 3, vault_id: "w" });
  const list = (query = {}) => reader.listOperations(query).map(({ correlation }) => correlation);
  expect(list()).toEqual(["other", "new", "old"]);
  // "old" began at 1, before the limit of 2, and "other" is in vault "w", which leaves "new".
  expect(list({ vault_id: "v", type: "import", from_ts: 2 })).toEqual(["new"]);
  expect(list({ limit: 1, offset: 1 })).toEqual(["new"]);
});
