import { expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { InMemoryContextPersistence } from "../context/in-memory-context-persistence.ts";
import { createUserExecutionContext } from "../context/permission-templates.ts";
import { DatabaseAPI } from "../database-api.ts";
import { PermissionDeniedError } from "../database-errors.ts";
import { tempActorsDatabase } from "../testing/temp-actors-database.ts";
import {
  addExecutionRecord,
  deleteScheduledTask,
  getExecutionHistory,
  getScheduledTask,
  loadScheduledTasks,
  type ScheduledTaskRow,
  saveScheduledTask,
} from "./scheduled-task-storage.ts";

const TASK: ScheduledTaskRow = {
  id: "task-1",
  name: "Nightly import",
  cron_expression: "0 3 * * *",
  timezone: "local",
  enabled: true,
  action_id: "import.run",
  action_input: "{}",
  task_kind: "import",
  created_at: 1,
  updated_at: 1,
};

it("replaces a task but not the time of its creation", async () => {
  const api = await tempActorsDatabase();
  await expect(saveScheduledTask(api, TASK)).resolves.toEqual(TASK);
  const changed = { ...TASK, name: "Hourly import", enabled: false, created_at: 2, updated_at: 2 };
  await expect(saveScheduledTask(api, changed)).resolves.toEqual({ ...changed, created_at: 1 });
  await expect(loadScheduledTasks(api)).resolves.toHaveLength(1);
  await expect(deleteScheduledTask(api, "task-1")).resolves.toBe(true);
  await expect(deleteScheduledTask(api, "task-1")).resolves.toBe(false);
  await expect(getScheduledTask(api, "task-1")).resolves.toBeUndefined();
});

it("pages through a task's runs, the latest first", async () => {
  const api = await tempActorsDatabase();
  await saveScheduledTask(api, TASK);
  for (const executed_at of [1, 3, 2, 4]) {
    const run = {
      scheduled_task_id: "task-1",
      success: true,
      duration_ms: 5,
      error: null,
      error_details: null,
    };
    await addExecutionRecord(api, { ...run, executed_at });
  }
  const runs = await getExecutionHistory(api, { taskId: "task-1", limit: 2, offset: 1 });
  expect(runs.map(({ executed_at }) => executed_at)).toEqual([3, 2]);
  expect(runs[0]!.success).toBe(true);
});

it("says which call failed, but passes on a refusal as it is", async () => {
  const api = await tempActorsDatabase();
  const orphan = { scheduled_task_id: "none", success: false, executed_at: 1, duration_ms: 1 };
  await expect(
    addExecutionRecord(api, { ...orphan, error: "failed", error_details: null }),
  ).rejects.toMatchObject({
    code: "SCHEDULER_EXECUTION_INSERT_ERROR",
    message: "Failed to add execution record: FOREIGN KEY constraint failed",
  });
  const user = createUserExecutionContext(new InMemoryContextPersistence(), new CentralEventBus(), {
    userId: "user-1",
    vaults: [],
  });
  await expect(loadScheduledTasks(new DatabaseAPI(user, api.infra))).rejects.toThrow(PermissionDeniedError);
});
