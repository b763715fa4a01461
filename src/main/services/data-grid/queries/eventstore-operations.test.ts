/*
 * Checks the list of operations in two ways: most cases write rows straight into the `operations`
 * table, while two publish events and read the row that the store makes of them. All go through
 * `executeEventstoreOperationsUiQuery`, so conditions, order, paging and the conversion of rows
 * are tested together. Rows with equal start times come back with the last added first, which is
 * why some expected lists run against the order of insertion.
 */
import { expect, it } from "vitest";
import type { UiFilter, UiPagination, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { openTestStore } from "../../event-store/testing/open-test-store.ts";
import { executeEventstoreOperationsUiQuery } from "./eventstore-operations.ts";

async function openOperations() {
  const { connection } = await applicationDatabase("eventstore");
  // `values` is spread last, so a case can replace the status.
  const add = (correlation: string, startedAt: number, values: object = {}) =>
    addRow(connection, "operations", { correlation, started_at: startedAt, status: "completed", ...values });
  // Two spellings of ids belong to the user here, `vault-1a` and `1a`.
  const list = (filters: UiFilter[] = [], sorts: UiSort[] = [], pagination: UiPagination = {}) =>
    executeEventstoreOperationsUiQuery(connection, filters, sorts, pagination, ["vault-1a", "1a"]);
  return { add, list };
}

it("lists only what concerns the user's vaults or none, the latest first", async () => {
  const { add, list } = await openOperations();
  add("own", 1, { vault_id: "vault-1a" });
  add("foreign", 2, { vault_id: "vault-2b" });
  add("general", 3);
  add("short id", 4, { vault_id: "1a" });
  expect(list().rows.map(({ _id }) => _id)).toEqual(["short id", "general", "own"]);
  // `data` can't be sorted by, so that sort is dropped and the newest still comes first. The limit
  // 0 is raised to 1 and the offset -1 to 0: one row of three, and 0 + 1 < 3 makes `hasMore` true.
  // The foreign row isn't in the total either.
  expect(list([], [{ field: "data", direction: "asc" }], { limit: 0, offset: -1 })).toMatchObject({
    rows: [{ _id: "short id", startedAt: new Date(4) }],
    total: 3,
    hasMore: true,
    nextCursor: "short id",
  });
});

it("filters by the fields that it shows", async () => {
  const { add, list } = await openOperations();
  add("50% done", 1, { type: "import" });
  add("500 done", 2, { type: "update" });
  const ids = (...filters: UiFilter[]) => list(filters).rows.map(({ _id }) => _id);
  // The date is compared as milliseconds: 1 < 2 passes, 2 < 2 doesn't.
  expect(ids({ field: "startedAt", operator: "lt", value: new Date(2) })).toEqual(["50% done"]);
  // Were the percent sign a wildcard, `0%` would find "500 done" as well.
  expect(ids({ field: "_id", operator: "contains", value: "0%" })).toEqual(["50% done"]);
  // An empty list finds nothing with `in`, but with `nin` below it leaves everything in.
  expect(ids({ field: "operationType", operator: "in", value: [] })).toEqual([]);
  // None of these may narrow the list: an empty `nin`, a range with one end, a field that can't be
  // filtered by, and an operator that isn't supported.
  const ignored: UiFilter[] = [
    { field: "operationType", operator: "nin", value: [] },
    { field: "startedAt", operator: "between", value: [1] },
    { field: "data", operator: "eq", value: 1 },
    { field: "_id", operator: "like", value: "x" },
  ];
  expect(ids(...ignored)).toHaveLength(2);
});

it("leaves out imports of the inbox that were cut off before they brought anything, where that is wanted", async () => {
  const { add, list } = await openOperations();
  // Only "waited" has exactly this, a failed status and no `datastoreId`, so it alone is left out.
  // Each other row departs from that in at least one point.
  const cutOff = { reason: "interrupted", inboxDispatched: true };
  const addImport = (id: string, data: object, status = "failed") =>
    add(id, 1, { type: "import", status, data: JSON.stringify(data) });
  addImport("waited", cutOff);
  addImport("had begun", { ...cutOff, datastoreId: 7 });
  addImport("by hand", { reason: "interrupted" });
  addImport("failed", { inboxDispatched: true });
  addImport("running", { inboxDispatched: true }, "running");
  // For broken or absent data the condition has to give 0. An error would empty the list, and NULL
  // would equal neither true nor false and lose the row.
  add("damaged", 1, { type: "import", status: "failed", data: "{" });
  add("older", 1, { type: "import", status: "failed" });
  const ids = list([{ field: "isLeftToInbox", operator: "eq", value: false }]).rows.map(({ _id }) => _id);
  // All start at 1, so this is the order of insertion turned round.
  expect(ids).toEqual(["older", "damaged", "running", "failed", "by hand", "had begun"]);
});

it("tells what became of an import that the event store has followed", async () => {
  const { connection, publish } = await openTestStore(["import.started", "import.completed"]);
  const run = { importId: "run-1", vaultId: "vault-1a", datastoreName: "Letters" };
  // Both events carry the same `importId`, which makes them one operation with an event count of
  // 2.
  publish("import.started", run);
  // `datastoreId` holds the guid here, so the number 7 has to come from `datastore._id`. The
  // summary needs the counts 1 and 5 from the large statistics.
  publish("import.completed", {
    ...run,
    datastoreId: "a-guid",
    datastoreGuid: "a-guid",
    datastore: { _id: 7 },
    // Too large to be kept beside the operation.
    statistics: { datastore: { rootBlockCount: 1, blockCount: 5 }, notes: "x".repeat(20_000) },
  });
  const { rows } = executeEventstoreOperationsUiQuery(connection, [], [], {}, ["vault-1a"]);
  expect(rows).toEqual([
    expect.objectContaining({
      _id: "run-1",
      operationType: "import",
      status: "completed",
      eventCount: 2,
      datastoreId: 7,
      datastoreGuid: "a-guid",
      datastoreName: "Letters",
      canOpenInDataPreview: true,
      summary: "Letters — 1 note → 5 blocks",
    }),
  ]);
});

it("tells what a refused update would have taken out, and nothing that quotes its source", async () => {
  const { connection, publish } = await openTestStore(["update.started", "update.failed"]);
  const run = { importId: "run-1", vaultId: "vault-1a" };
  const deletion = { plannedDeletions: 60, previousCount: 70 };
  publish("update.started", run);
  publish("update.failed", {
    ...run,
    error: { message: "Dear Ann", code: "MASS_DELETION_BLOCKED", deletion },
  });
  const { rows } = executeEventstoreOperationsUiQuery(connection, [], [], {}, ["vault-1a"]);
  // The whole object is compared, so the error's message couldn't slip into `failure` unnoticed.
  expect(rows[0]?.failure).toEqual({ code: "MASS_DELETION_BLOCKED", explanation: null, deletion });
});

// Each row has the same datastore id 7, so type and status alone decide: a failed deletion leaves
// the datastore open to view, a completed one doesn't.
it.each([
  ["import", "failed", false],
  ["update", "failed", true],
  ["datastore.delete", "failed", true],
  ["datastore.delete", "completed", false],
  ["agent.execution", "completed", false],
])("after %s %s, the datastore can be opened: %s", async (type, status, canOpenInDataPreview) => {
  const { add, list } = await openOperations();
  add("a", 1, { type, status, data: '{"datastoreId":7}' });
  expect(list().rows[0]).toMatchObject({ datastoreId: 7, canOpenInDataPreview });
});

it("tells what an export lacks, and why it failed", async () => {
  const { add, list } = await openOperations();
  const arrived = { statistics: { missingDocuments: 1, missingFiles: 3 }, problems: ["A note is too long"] };
  add("incomplete", 4, { type: "export", status: "completed", data: JSON.stringify(arrived) });
  const failed = { error: { message: "The drive is full" }, problems: [] };
  add("failed", 3, { type: "export", status: "failed", data: JSON.stringify(failed) });
  add("older", 2, { type: "export", status: "completed", data: "{}" });
  add("running", 1, { type: "export", status: "running", data: "{}" });
  const nothing = { missingDocuments: 0, missingFiles: 0, problems: [] };
  // The starts 4 to 1 fix the order. A completed export without statistics lacks nothing, a failed
  // one adds its error message to the problems, and a running one has null instead of zeros, as
  // nothing can be told yet.
  expect(list().rows.map(({ shortfall }) => shortfall)).toEqual([
    { missingDocuments: 1, missingFiles: 3, problems: ["A note is too long"] },
    { ...nothing, problems: ["The drive is full"] },
    nothing,
    null,
  ]);
});

it("tells interrupted operations from others that failed", async () => {
  const { add, list } = await openOperations();
  add("interrupted", 3, { status: "failed", data: '{"reason":"interrupted","retryExhausted":true}' });
  // `retryExhausted` is set here too, but it only counts beside the reason `interrupted`; any
  // other reason is shown as null.
  add("other", 2, { status: "failed", data: '{"reason":"full disk","retryExhausted":true}' });
  // Broken data must cost only the fields that are read from it, not the stored summary.
  add("damaged", 1, { status: "failed", summary: "As it was", data: "{" });
  expect(list().rows).toMatchObject([
    { reason: "interrupted", retryExhausted: true },
    { reason: null, retryExhausted: null },
    { reason: null, summary: "As it was", datastoreId: null },
  ]);
});

// A summary that is merely the name of an event, or has `#?` in place of a name, gives way to the
// datastore's name. One with words of its own stays, even if the data names a datastore, and
// without a name the stored text is shown as it is.
it.each([
  ["import.completed", "import", '{"datastoreName":"Letters"}', "Letters"],
  ["Letters are here", "import", '{"datastoreName":"Post"}', "Letters are here"],
  ["datastore #? deleted", "datastore.delete", '{"datastoreName":"Letters"}', "Letters deleted"],
  ["import", "import", "{}", "import"],
])("shows for the summary %j of %s with %s: %j", async (summary, type, data, shown) => {
  const { add, list } = await openOperations();
  add("a", 1, { type, summary, data });
  expect(list().rows[0]?.summary).toBe(shown);
});
