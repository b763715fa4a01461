import { isRecord } from "../../../../../../shared/values.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { createSystemDatabaseAPI } from "../../../../database/create-system-database-api.ts";
import { getScheduledTask } from "../../../../database/storage/scheduled-task-storage.ts";
import { vaultNeedsMigration } from "../../../../database/vault/migrations/run-vault-migration-steps.ts";
import { VaultClosedError } from "../../../../database/vault/upgrade/closed-vaults.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ScheduledTaskConfig } from "../../../../services/scheduler/scheduled-task-config.ts";
import type { SchedulerSubsystem } from "../../../../services/scheduler/scheduler-subsystem.ts";
import { openVaultDatabase } from "./classify-scheduled-import-task.ts";
import { findLastDueTime } from "./schedule-times.ts";

type Scheduler = Pick<SchedulerSubsystem, "getTask" | "triggerScheduledRun">;

/** The first window comes up meanwhile. */
const PATIENCE_MS = 60_000;
/** A long run must not hold up the others until the application is closed again. */
const LONGEST_TURN_MS = 5 * 60_000;

/** Makes up, once for each task, for what was due while the application did not run. */
export class MissedRuns {
  readonly #scheduler: Scheduler;
  readonly #logger: NamedLogger;
  #timer: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(scheduler: Scheduler, logger: NamedLogger) {
    this.#scheduler = scheduler;
    this.#logger = logger;
  }

  makeUpFor(taskIds: readonly string[]): void {
    if (taskIds.length === 0 || this.#isStopped) return;
    this.#timer = setTimeout(() => void this.#run(taskIds), PATIENCE_MS);
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }

  /** One after the other: the person has just started to work. */
  async #run(taskIds: readonly string[]): Promise<void> {
    const postponed: string[] = [];
    for (const taskId of taskIds) {
      const task = this.#scheduler.getTask(taskId);
      if (this.#isStopped || !task?.enabled) continue;
      try {
        if (!(await wasMissed(task))) continue;
        if (isVaultReady(task)) {
          this.#logger.info("Making up for a missed run", { taskId });
          await this.#giveTurn(taskId);
        } else postponed.push(taskId);
      } catch (error) {
        this.#logger.warn("A missed run waits for its next time", { taskId, error: messageOf(error) });
      }
    }
    this.makeUpFor(postponed);
  }

  async #giveTurn(taskId: string): Promise<void> {
    const { promise: turnEnds, resolve } = Promise.withResolvers<void>();
    this.#timer = setTimeout(resolve, LONGEST_TURN_MS);
    try {
      await Promise.race([this.#scheduler.triggerScheduledRun(taskId), turnEnds]);
    } finally {
      clearTimeout(this.#timer);
    }
  }
}

async function wasMissed({
  id,
  cronExpression,
  timezone,
  actionInput,
}: ScheduledTaskConfig): Promise<boolean> {
  const dueTime = findLastDueTime({ cronExpression, timezone });
  if (dueTime === undefined) return false;
  const { lastExecution } = actionInput;
  const lastRunAt = isRecord(lastExecution) ? Number(lastExecution.timestamp) || 0 : 0;
  // A run of the future took place while the clock was wrong.
  if (lastRunAt >= dueTime && lastRunAt <= Date.now()) return false;
  const stored = await getScheduledTask(createSystemDatabaseAPI(), id);
  return stored !== undefined && stored.created_at < dueTime;
}

/** Older vaults get the current schema during the start, or stay closed until the user has tried again. */
function isVaultReady({ actionInput }: ScheduledTaskConfig): boolean {
  const vaultId = String(actionInput.vaultId);
  try {
    return !vaultNeedsMigration(openVaultDatabase(vaultId), vaultId);
  } catch (error) {
    if (error instanceof VaultClosedError) return false;
    throw error;
  }
}
