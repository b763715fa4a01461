/*
 * Finds the scheduled imports and exports that name a vault, and holds them back until they are
 * restored or unblocked. The ids found go into the suspension, which returns two lists: the tasks
 * it blocked, and those it also had to disable. Restoring takes both lists, so that a task that
 * was already disabled does not come back enabled.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { SchedulerSubsystem } from "../../scheduler/scheduler-subsystem.ts";

/** What the deletion of a vault needs of the scheduler. */
export type SchedulerCleanup = Pick<
  SchedulerSubsystem,
  | "getTask"
  | "blockTaskExecution"
  | "unblockTaskExecution"
  | "disableTask"
  | "enableTask"
  | "unregisterTask"
  | "isTaskExecuting"
  | "getTasksByKind"
>;

export interface SuspendedTasks {
  /**
   * Holds the suspended ids too, since a task is blocked before it is disabled.
   */
  readonly blockedTaskIds: readonly string[];
  /** Those that were enabled. */
  readonly suspendedTaskIds: readonly string[];
}

/** The scheduled imports into the vault, and the scheduled exports from it. */
export function findVaultTasks(scheduler: SchedulerCleanup, vaultId: string): string[] {
  return [...scheduler.getTasksByKind("import"), ...scheduler.getTasksByKind("export")]
    .filter(({ actionInput }) => {
      // Tasks whose input has no vault id as text are left out. Case is ignored, so "AB-1" matches
      // "ab-1".
      const target = actionInput.vaultId;
      return typeof target === "string" && target.toLowerCase() === vaultId.toLowerCase();
    })
    .map(({ id }) => id);
}

/** Keeps the tasks from starting. If one of them runs meanwhile, all are as before and this fails. */
export async function suspendVaultImportTasks(
  scheduler: SchedulerCleanup,
  taskIds: readonly string[],
  logger: NamedLogger,
): Promise<SuspendedTasks> {
  const blockedTaskIds: string[] = [];
  const suspendedTaskIds: string[] = [];
  try {
    for (const taskId of taskIds) {
      scheduler.blockTaskExecution(taskId);
      // Noted at once: if disabling fails next, the block is still undone, while the task is not
      // taken for a suspended one.
      blockedTaskIds.push(taskId);
      if (scheduler.getTask(taskId)?.enabled) {
        await scheduler.disableTask(taskId);
        suspendedTaskIds.push(taskId);
      }
      // The scheduler may have started it just before the block.
      if (scheduler.isTaskExecuting(taskId)) throw new Error(describeRunningTask(scheduler, taskId));
    }
    return { blockedTaskIds, suspendedTaskIds };
  } catch (error) {
    // Finished before the error goes on, so that whoever catches it finds the tasks restored. A
    // task that can't be enabled again is only logged and doesn't hide this error.
    await restoreVaultImportTasks(scheduler, blockedTaskIds, suspendedTaskIds, logger);
    throw error;
  }
}

export async function restoreVaultImportTasks(
  scheduler: SchedulerCleanup,
  blockedTaskIds: readonly string[],
  suspendedTaskIds: readonly string[],
  logger: NamedLogger,
): Promise<void> {
  for (const taskId of suspendedTaskIds) {
    try {
      await scheduler.enableTask(taskId);
    } catch (error) {
      const details = { taskId, error: messageOf(error) };
      logger.warn("Failed to restore suspended vault scheduler task", details);
    }
  }
  // Comes after the enabling and covers tasks for which that failed, so that no block outlives the
  // suspension.
  unblockTasks(scheduler, blockedTaskIds);
}

export function unblockTasks(scheduler: SchedulerCleanup, taskIds: readonly string[]): void {
  for (const taskId of taskIds) scheduler.unblockTaskExecution(taskId);
}

export function describeRunningTask(scheduler: Pick<SchedulerCleanup, "getTask">, taskId: string): string {
  // A task that is gone, or of another kind, is called an import.
  const kind = scheduler.getTask(taskId)?.taskKind === "export" ? "export" : "import";
  return `Scheduled ${kind} ${taskId} is currently running`;
}
