/*
 * Declares four recurring tasks to the scheduler, each of which names a maintenance action and how
 * often it is due. The tasks are declared one after another, and a failure is logged without
 * keeping the later ones from their turn. The caller gets back the function that removes the
 * shared busy check.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { cronBuilders } from "../../../core/scheduler/cron-builders.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { LOCAL_TIMEZONE, type ScheduledTaskConfig } from "../../scheduler/scheduled-task-config.ts";
import type { SchedulerSubsystem } from "../../scheduler/scheduler-subsystem.ts";

/** Stored with the schedules, and the keys under which each pass waits for imports. */
export const MAINTENANCE_TASK_IDS = {
  storageReconciler: "storage-reconciler",
  vectorCompaction: "vector-compaction",
  sqliteReclaim: "sqlite-reclaim",
  chainVerification: "chain-verification",
} as const;

/**
 * The reconciler stands first, so the busy check is in place before the other tasks are declared.
 * The action ids are plain strings: the compiler doesn't notice when one differs from the id in
 * the action's definition.
 */
const TASKS = [
  task(MAINTENANCE_TASK_IDS.storageReconciler, "Storage reconciler", "maintenance.reconcileStorage", 30),
  task(MAINTENANCE_TASK_IDS.vectorCompaction, "Vector compaction", "maintenance.compactVectors", 15),
  task(MAINTENANCE_TASK_IDS.sqliteReclaim, "SQLite space reclamation", "maintenance.reclaimSqliteSpace", 20),
  task(MAINTENANCE_TASK_IDS.chainVerification, "Chain verification", "maintenance.verifyDatastoreChains", 30),
];

function task(id: string, name: string, actionId: string, minutes: number): ScheduledTaskConfig {
  return {
    id,
    name,
    cronExpression: cronBuilders.everyNMinutes(minutes),
    timezone: LOCAL_TIMEZONE,
    enabled: true,
    actionId,
    actionInput: {},
    taskKind: "maintenance",
  };
}

/** Has the upkeep done again and again, as long as nothing else is going on. Never fails. Returns what ends the check. */
export async function registerMaintenanceTasks(
  scheduler: Pick<SchedulerSubsystem, "declareTask" | "registerMaintenanceBusyCheck">,
  isDeleting: () => boolean,
  logger: NamedLogger,
): Promise<(() => void) | undefined> {
  // Stays undefined when declaring the reconciler or adding the check fails, as both share one try
  // block. The other tasks are declared all the same.
  let removeBusyCheck: (() => void) | undefined;
  for (const config of TASKS) {
    // For the log only: "sqlite-reclaim" becomes "SQLite reclaim".
    const name = config.id.replaceAll("-", " ").replace("sqlite", "SQLite");
    try {
      await scheduler.declareTask(config);
      // One check holds back all of them.
      if (config.id === MAINTENANCE_TASK_IDS.storageReconciler) {
        removeBusyCheck = scheduler.registerMaintenanceBusyCheck(isDeleting);
      }
      logger.info(`[DatastoreSubsystem] Registered ${name} maintenance task`);
    } catch (error) {
      const details = { error: messageOf(error) };
      logger.error(`[DatastoreSubsystem] Failed to register ${name} task`, details);
    }
  }
  return removeBusyCheck;
}
