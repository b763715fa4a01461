import { expect, it } from "vitest";
import { endInterruptedOperations } from "./end-interrupted-operations.ts";
import { openTestStore } from "./testing/open-test-store.ts";

it("ends exports and scheduled tasks of an earlier run of the application, and nothing else", async () => {
  const starts = ["export.started", "schedule.started", "import.started", "export.failed"];
  const { connection, publish, router } = await openTestStore(starts);
  const begin = (type: string, exportId: string, timestamp: number) =>
    publish(type, { exportId, datastoreName: "Letters" }, { timestamp });
  begin("export.started", "export", 1);
  begin("schedule.started", "schedule", 1);
  begin("import.started", "import", 1);
  begin("export.started", "ended", 1);
  begin("export.failed", "ended", 2);
  begin("export.started", "running", 3);
  router.dispose();
  endInterruptedOperations(connection.raw, 3);
  const sql = "SELECT correlation, status, data ->> 'reason' AS reason FROM operations ORDER BY rowid";
  expect(connection.all(sql)).toEqual([
    { correlation: "export", status: "failed", reason: "interrupted" },
    { correlation: "schedule", status: "failed", reason: "interrupted" },
    { correlation: "import", status: "running", reason: null },
    { correlation: "ended", status: "failed", reason: null },
    { correlation: "running", status: "running", reason: null },
  ]);
});
