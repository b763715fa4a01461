/*
 * Checks the upkeep from its scheduling to the shutdown, on a started datastore subsystem with a
 * fake scheduler. One of the tasks can't be declared, which must not keep the others from it.
 */
import { expect, it, vi } from "vitest";
import type { ScheduledTaskConfig } from "../../scheduler/scheduled-task-config.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { startDatastores } from "../testing/start-datastores.ts";

it("is scheduled with the actions that do the work, until the end", async () => {
  const { actions, subsystem } = await startDatastores();
  const removeBusyCheck = vi.fn();
  const declareTask = vi.fn(async ({ id }: ScheduledTaskConfig) => {
    // Fails the second of four tasks, so the expected list proves that the two after it are still
    // declared.
    if (id === "vector-compaction") throw new Error("Locked");
  });
  const registerMaintenanceBusyCheck = vi.fn((_isBusy: () => boolean) => removeBusyCheck);
  const scheduler = { declareTask, registerMaintenanceBusyCheck };
  bindServices({ SchedulerSubsystem: scheduler });

  await subsystem.parts.upkeep.schedule();
  const tasks = declareTask.mock.calls.map(([task]) => task);
  expect(tasks.map(({ id }) => id)).toEqual([
    "storage-reconciler",
    "vector-compaction",
    "sqlite-reclaim",
    "chain-verification",
  ]);
  const actionIds = tasks.map(({ actionId }) => actionId);
  // The last two actions have no schedule of their own, but must be registered as well.
  for (const id of [...actionIds, "maintenance.optimizeStorage", "maintenance.prune"]) {
    expect(actions.get(id), id).toMatchObject({ domain: "maintenance", agentExposable: false });
  }
  expect(registerMaintenanceBusyCheck.mock.lastCall?.[0]()).toBe(false);

  await subsystem.shutdown();
  expect(removeBusyCheck).toHaveBeenCalledOnce();
  // The shutdown takes the scheduled actions out of the registry again.
  expect(actionIds.filter((id) => actions.get(id))).toEqual([]);
});
