import { isRecord } from "../../../../../../shared/values.ts";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ScheduledTaskConfig } from "../../../../services/scheduler/scheduled-task-config.ts";
import type { SchedulerSubsystem } from "../../../../services/scheduler/scheduler-subsystem.ts";
import type { KeyCheck } from "../../../../services/scheduler/tasks-awaiting-keys.ts";
import { needsLockedCredentials } from "../resolve-credentials.ts";
import { classifyScheduledImportTaskBinding } from "./classify-scheduled-import-task.ts";
import { followLocalTimeZone } from "./follow-local-time-zone.ts";
import { IMPORT_TASK_KIND, SCHEDULED_UPDATE_ACTION_ID } from "./import-schedule.ts";
import { MissedRuns } from "./missed-runs.ts";

type Scheduler = Pick<
  SchedulerSubsystem,
  "getTasksByKind" | "getTask" | "registerTask" | "unregisterTask" | "triggerScheduledRun" | "setKeyCheck"
>;

const importKeyCheck: KeyCheck = {
  isLocked: async ({ taskKind, actionInput: { datasourceName } }) =>
    taskKind === IMPORT_TASK_KIND &&
    typeof datasourceName === "string" &&
    needsLockedCredentials(datasourceName),
  whenUnlocked: async () => findService(ServiceTokens.EncryptionService)?.whenEncryptionAvailable(),
};

/** The scheduled imports of earlier starts. */
export class ScheduledImportTasks {
  readonly #logger: NamedLogger;
  #missedRuns: MissedRuns | undefined;
  #stopFollowingZone: (() => void) | undefined;

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  /** Has the scheduler go on with those that still make sense. Never fails. */
  async reregisterScheduledTaskHandlers(): Promise<void> {
    this.#stopFollowingZone ??= followLocalTimeZone();
    try {
      const scheduler: Scheduler | undefined = DIContainer.getInstance().resolve(
        ServiceTokens.SchedulerSubsystem,
      );
      if (!scheduler) {
        this.#logger.warn("SchedulerSubsystem not available, scheduled imports stay idle");
        return;
      }
      scheduler.setKeyCheck(importKeyCheck);
      const tasks = scheduler.getTasksByKind(IMPORT_TASK_KIND);
      let pruned = 0;
      for (const task of tasks) if (await this.#settle(task, scheduler)) pruned += 1;
      this.#logger.info("Validated scheduled import tasks", { total: tasks.length, pruned });
      this.#missedRuns?.stop();
      this.#missedRuns = new MissedRuns(scheduler, this.#logger);
      // What is exported has been updated by then.
      const kinds = [IMPORT_TASK_KIND, "export"] as const;
      this.#missedRuns.makeUpFor(kinds.flatMap((kind) => scheduler.getTasksByKind(kind)).map(({ id }) => id));
    } catch (error) {
      this.#logger.error("Failed to validate scheduled tasks on startup", { error: messageOf(error) });
    }
  }

  shutdown(): void {
    this.#missedRuns?.stop();
    this.#stopFollowingZone?.();
    this.#stopFollowingZone = undefined;
  }

  /** Whether the task was pruned. */
  async #settle(task: ScheduledTaskConfig, scheduler: Scheduler): Promise<boolean> {
    const { id: taskId, actionInput } = task;
    const binding = await classifyScheduledImportTaskBinding(task);
    switch (binding.disposition) {
      case "prune":
        await this.pruneInvalidScheduledImportTask(taskId, actionInput, binding.reason, scheduler);
        return true;
      case "disable":
        await this.disableInvalidScheduledImportTask(task, binding.reason, scheduler);
        return false;
      case "register":
        if (binding.warning) {
          const message = "Scheduled task validation was indeterminate; preserving task";
          this.#logger.warn(message, { taskId, warning: binding.warning });
        }
        await this.#recreateCronJob(task, scheduler);
        return false;
    }
  }

  async pruneInvalidScheduledImportTask(
    taskId: string,
    actionInput: unknown,
    reason: string,
    scheduler: Pick<Scheduler, "unregisterTask">,
  ): Promise<void> {
    const { vaultId, datastoreId } = isRecord(actionInput) ? actionInput : {};
    const details = { taskId, reason, vaultId, datastoreId };
    this.#logger.warn("Pruning invalid persisted scheduled import task", details);
    try {
      await scheduler.unregisterTask(taskId);
    } catch (error) {
      const message = "Failed to prune invalid scheduled import task";
      this.#logger.error(message, { taskId, error: messageOf(error) });
    }
  }

  async disableInvalidScheduledImportTask(
    task: ScheduledTaskConfig,
    reason: string,
    scheduler: Pick<Scheduler, "registerTask">,
  ): Promise<void> {
    const { id: taskId, actionId, actionInput, taskKind } = task;
    this.#logger.warn("Disabling unsafe persisted scheduled import task", { taskId, reason });
    try {
      await scheduler.registerTask({
        ...task,
        enabled: false,
        actionId: actionId || SCHEDULED_UPDATE_ACTION_ID,
        actionInput: actionInput ?? {},
        taskKind: taskKind || IMPORT_TASK_KIND,
      });
    } catch (error) {
      const message = "Failed to disable unsafe scheduled import task";
      this.#logger.error(message, { taskId, error: messageOf(error) });
    }
  }

  async #recreateCronJob(task: ScheduledTaskConfig, scheduler: Scheduler): Promise<void> {
    if (!task.enabled) return;
    try {
      await scheduler.registerTask(task);
    } catch (error) {
      const message = "Failed to recreate cron job for import task";
      this.#logger.error(message, { taskId: task.id, error: messageOf(error) });
    }
  }
}
