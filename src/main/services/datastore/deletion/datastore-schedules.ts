import { isRecord } from "../../../../../shared/values.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import {
  describeRunningTask,
  restoreVaultImportTasks,
  type SchedulerCleanup,
  type SuspendedTasks,
  suspendVaultImportTasks,
  unblockTasks,
} from "../../vault/deletion/vault-import-tasks.ts";

export interface ScheduledDatastore {
  readonly vaultId: string;
  readonly guid: string;
}

/** The scheduled imports that bring new records into one datastore, and the scheduled exports of it. */
export class DatastoreSchedules {
  readonly #scheduler: SchedulerCleanup;
  readonly #datastore: ScheduledDatastore;
  readonly #logger: NamedLogger;
  readonly #taskIds: readonly string[];
  #suspended: SuspendedTasks = { blockedTaskIds: [], suspendedTaskIds: [] };

  constructor(scheduler: SchedulerCleanup, datastore: ScheduledDatastore, logger: NamedLogger) {
    this.#scheduler = scheduler;
    this.#datastore = datastore;
    this.#logger = logger;
    this.#taskIds = this.#findTaskIds();
  }

  /** Says which of them is at work now. */
  findRunning(): string | undefined {
    const running = this.#taskIds.find((taskId) => this.#scheduler.isTaskExecuting(taskId));
    return running && describeRunningTask(this.#scheduler, running);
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
    const { vaultId, guid } = this.#datastore;
    const imports = this.#scheduler
      .getTasksByKind("import")
      .filter(({ actionInput }) => actionInput.datastoreId === guid);
    const exports = this.#scheduler.getTasksByKind("export").filter(({ actionInput }) => {
      const { vaultId: owner, exportConfig } = actionInput;
      const isElsewhere = typeof owner === "string" && toVaultId(owner) !== toVaultId(vaultId);
      return !isElsewhere && isRecord(exportConfig) && exportConfig.datastoreId === guid;
    });
    return [...imports, ...exports].map(({ id }) => id);
  }
}
