import { expect, it } from "vitest";
import { addRow } from "../../database/testing/add-row.ts";
import { tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { forgetOldUpkeep } from "./forget-old-upkeep.ts";

const DAY_MS = 24 * 60 * 60_000;

it("keeps upkeep that went well for a month, and failures, the latest runs and what people have scheduled for good", async () => {
  const { infra } = await tempActorsDatabase();
  const { connectionManager, migrationManager } = infra;
  await migrationManager.migrate("eventstore.db", "eventstore");
  await migrationManager.migrate("agent-receipts.db", "agent-receipts");
  const [actors, events, receipts] = ["actors.db", "eventstore.db", "agent-receipts.db"].map((name) =>
    connectionManager.getConnection(name),
  );
  const tasks = ["compaction", "idle", "backup"];
  for (const id of tasks) addRow(actors!, "scheduled_tasks", { id });

  const addRun = (name: string, taskId: string, daysAgo: number, success = true): void => {
    const time = Date.now() - daysAgo * DAY_MS;
    const run = {
      id: null,
      scheduled_task_id: taskId,
      executed_at: time,
      success: Number(success),
      error: name,
    };
    addRow(actors!, "scheduled_task_executions", run);
    for (const type of ["schedule.started", success ? "schedule.completed" : "schedule.failed"]) {
      const id = `${name} ${type}`;
      addRow(events!, "events", {
        seq: null,
        id,
        type,
        correlation: name,
        timestamp: time,
        data: JSON.stringify({ taskId }),
      });
    }
    addRow(events!, "operations", { correlation: name, type: "schedule" });
    addRow(receipts!, "action_invocations", {
      run_id: null,
      surface: "internal",
      invocation_id: name,
      started_at: time,
      inputs: JSON.stringify({ _triggeredBy: "cron", _taskId: taskId }),
      outputs: JSON.stringify({ success }),
    });
  };
  addRun("old", "compaction", 31);
  addRun("old failure", "compaction", 31, false);
  addRun("recent", "compaction", 29);
  addRun("old backup", "backup", 31);
  addRun("recent backup", "backup", 1);
  addRun("latest of its task", "idle", 40);

  await forgetOldUpkeep(connectionManager, ["compaction", "idle"], new AbortController().signal);
  const kept = ["old failure", "recent", "old backup", "recent backup"];
  const list = (connection: typeof actors, sql: string) =>
    connection!.all<{ name: string }>(sql).map(({ name }) => name);
  expect(list(actors, "SELECT error AS name FROM scheduled_task_executions")).toEqual([
    ...kept,
    "latest of its task",
  ]);
  expect(list(events, "SELECT DISTINCT correlation AS name FROM events ORDER BY seq")).toEqual(kept);
  expect(list(events, "SELECT correlation AS name FROM operations ORDER BY rowid")).toEqual(kept);
  expect(list(receipts, "SELECT invocation_id AS name FROM action_invocations ORDER BY rowid")).toEqual(kept);
});
