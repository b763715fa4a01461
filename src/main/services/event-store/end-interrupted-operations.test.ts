/*
 * Starts of many kinds go through the store's router into a test database, then the clean-up runs
 * on the same connection and the rows of `operations` are compared. The router is disposed first,
 * because an update can only end rows that are already written.
 */
import { expect, it } from "vitest";
import { endInterruptedOperations } from "./end-interrupted-operations.ts";
import { openTestStore } from "./testing/open-test-store.ts";

it("ends all that an earlier run of the application had begun, but what goes on by itself", async () => {
  const ending = ["export", "schedule", "datastore.prune", "datastore.tail-prune"];
  const lasting = ["import", "datastore.delete", "agent.execution", "inbox.run"];
  const types = [...ending, ...lasting];
  const { connection, publish, router } = await openTestStore([
    ...types.map((type) => `${type}.started`),
    "export.failed",
  ]);
  const tell = (type: string, exportId: string, timestamp: number) =>
    publish(type, { exportId, datastoreName: "Letters" }, { timestamp });
  for (const type of types) tell(`${type}.started`, type, 1);
  tell("export.started", "ended", 1);
  tell("export.failed", "ended", 2);
  // This start lies a day ahead, 86,400,000 ms. It must be ended all the same, which a comparison
  // with the present time would miss.
  tell("export.started", "by a clock that was ahead", Date.now() + 86_400_000);
  router.dispose();
  endInterruptedOperations(connection.raw);
  // `->>` gives NULL where `data` has no `reason`, so the export that had failed by itself shows
  // null and not "interrupted".
  const sql = "SELECT type, status, data ->> 'reason' AS reason FROM operations ORDER BY rowid";
  expect(connection.all(sql)).toEqual([
    ...ending.map((type) => ({ type, status: "failed", reason: "interrupted" })),
    ...lasting.map((type) => ({ type, status: "running", reason: null })),
    { type: "export", status: "failed", reason: null },
    { type: "export", status: "failed", reason: "interrupted" },
  ]);
});
