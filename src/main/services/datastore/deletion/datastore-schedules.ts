import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import {
  restoreVaultImportTasks,
  type SchedulerCleanup,
  type SuspendedTasks,
  suspendVaultImportTasks,
  unblockTasks,
} from "../../vault/deletion/vault-import-tasks.ts";

/** The scheduled imports that bring new records into one datastore. */
export class DatastoreSchedules {
  readonly #scheduler: SchedulerCleanup;
  readonly #datastoreGuid: string;
  readonly #logger: NamedLogger;
  readonly #taskIds: readonly string[];
  #suspended: SuspendedTasks = { blockedTaskIds: [], suspendedTaskIds: [] };

  constructor(scheduler: SchedulerCleanup, datastoreGuid: string, logger: NamedLogger) {
    this.#scheduler = scheduler;
    this.#datastoreGuid = datastoreGuid;
    this.#logger = logger;
    this.#taskIds = this.#findTaskIds();
  }

  /** One that is at work now. */
  findRunning(): string | undefined {
    return this.#taskIds.find((taskId) => this.#scheduler.isTaskExecuting(taskId));
  }

  /** Fails, with all as before, when one of them has just begun. */
  async suspend(): Promise<void> {
    this.#suspended = await suspendVaultImportTasks(this.#scheduler, this.#taskIds, this.#logger);
  }

  async restore(): Promise<void> {
    const { blockedTaskIds, suspendedTaskIds } = this.#suspended;
    await restoreVaultImportTasks(this.#scheduler, blockedTaskIds, suspendedTaskIds, this.#logger);
  }

  /** Answers the tasks that are still there afterwards. */
  async remove(): Promise<readonly string[]> {
    for (const taskId of this.#taskIds) await this.#scheduler.unregisterTask(taskId);
    return this.#findTaskIds();
  }

  /** Others may use the ids again. */
  unblock(): void {
    unblockTasks(this.#scheduler, this.#suspended.blockedTaskIds);
  }

  #findTaskIds(): string[] {
    return this.#scheduler
      .getTasksByKind("import")
      .filter(({ actionInput }) => actionInput.datastoreId === this.#datastoreGuid)
      .map(({ id }) => id);
  }
}
