import { existsSync } from "node:fs";
import { isSqliteBusyErrorInChain } from "../../../core/retry/sqlite-busy-error.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { JobEnvironment } from "../control/job-environment.ts";
import type { AugmentationJob } from "../jobs/augmentation-job.ts";
import type { TempDbConsumerRegistry } from "../jobs/temp-db-consumer-registry.ts";
import type { AugmentationOperation, OperationRunResult } from "../operations/augmentation-operation.ts";
import { augmentationTypeOf } from "../operations/derived-data.ts";
import type { ImportOperationCompleted } from "../operations/import-operation-completed.ts";
import { listRegisteredOperations } from "../operations/operation-registry.ts";
import { isNeedless, runOperation } from "../operations/run-operation.ts";
import { type OwedImport, readOwedImports } from "./read-owed-imports.ts";

type SharedParts = Pick<
  JobEnvironment,
  "isFolderThere" | "lifetime" | "logger" | "registry" | "vaultDataDir" | "vaultId"
>;

export interface OwedParts extends SharedParts {
  readonly connect: () => QueryConnection;
  readonly tempDbs: TempDbConsumerRegistry;
}

interface OwedImportsParts extends OwedParts {
  /** Whether the job's list of work is complete. */
  readonly isJobFilled: (job: AugmentationJob) => boolean;
}

interface OwedOperation {
  readonly owed: OwedImport;
  readonly operation: AugmentationOperation;
}

/**
 * The imports of a vault from which something is still to be derived. Their temporary databases wait for it, also while
 * an earlier job of the datastore runs, another vault is open or the application is closed.
 */
export class OwedImports {
  readonly #parts: OwedImportsParts;

  constructor(parts: OwedImportsParts) {
    this.#parts = parts;
  }

  listDatastoreGuids(): ReadonlySet<string> {
    return new Set(this.#list().map(({ datastoreGuid }) => datastoreGuid));
  }

  /** Whether the operation that had the job created runs once more. */
  isJobOwed({ sourceId, augmentationType }: AugmentationJob): boolean {
    const owed = this.#list().find(({ importId }) => importId === sourceId);
    const isOwed = owed?.consumers.some((consumer) => augmentationTypeOf(consumer) === augmentationType);
    return isOwed === true && existsSync(owed!.tempDbPath);
  }

  /**
   * Runs the operations that a datastore's imports are owed, as far as nothing is in the way. Older imports come first,
   * or their text would take the place of newer.
   */
  async derive(datastoreGuid: string, current?: ImportOperationCompleted): Promise<void> {
    const postponed = new Set<string>();
    while (await this.#parts.isFolderThere()) {
      // Looked up anew each time: the datastore may be deleted meanwhile.
      const next = this.#findNext(datastoreGuid, postponed, current);
      if (!next) return;
      if (!(await this.#settle(next))) postponed.add(next.operation.consumerName);
    }
  }

  /** For a datastore whose imports nobody needs any more. */
  async forget(datastoreGuid: string): Promise<void> {
    const { tempDbs, vaultId } = this.#parts;
    for (const { importId, consumers, ...owed } of this.#list()) {
      if (owed.datastoreGuid !== datastoreGuid) continue;
      for (const consumer of consumers) await tempDbs.markConsumerDone(vaultId, importId, consumer);
    }
  }

  #list(current?: ImportOperationCompleted): OwedImport[] {
    const { connect, tempDbs, vaultId } = this.#parts;
    return readOwedImports(connect(), vaultId, tempDbs.listWaitingConsumers(vaultId), current);
  }

  #findNext(
    datastoreGuid: string,
    postponed: ReadonlySet<string>,
    current: ImportOperationCompleted | undefined,
  ): OwedOperation | undefined {
    if (this.#parts.lifetime.aborted) return undefined;
    const operations = listRegisteredOperations().filter(({ consumerName }) => !postponed.has(consumerName));
    for (const owed of this.#list(current)) {
      if (owed.datastoreGuid !== datastoreGuid) continue;
      const operation = operations.find(({ consumerName }) => owed.consumers.includes(consumerName));
      if (operation) return { owed, operation };
    }
    return undefined;
  }

  /** False when the operation has to run again later. */
  async #settle({ owed, operation }: OwedOperation): Promise<boolean> {
    const { tempDbs, vaultId, logger } = this.#parts;
    const { importId, tempDbPath, datastoreGuid } = owed;
    const { consumerName } = operation;
    const fail = (reason: string) => tempDbs.markConsumerFailed(vaultId, importId, consumerName, reason);
    if (!existsSync(tempDbPath)) await fail("the temporary database is gone");
    else if (this.#isUnwanted(datastoreGuid) || this.#hasJob(owed, consumerName)) {
      await tempDbs.markConsumerDone(vaultId, importId, consumerName);
    } else {
      const result = await runOperation(operation, owed.describe, logger);
      if (result.status === "completed" || isNeedless(result)) {
        await tempDbs.markConsumerDone(vaultId, importId, consumerName);
      } else if (this.#isPostponed(result, datastoreGuid, consumerName)) return false;
      else await fail(result.reason);
    }
    return true;
  }

  #isUnwanted(datastoreGuid: string): boolean {
    const sql = "SELECT status FROM datastore WHERE guid = ?";
    const datastore = this.#parts.connect().get<{ status: string | null }>(sql, datastoreGuid);
    return datastore === undefined || datastore.status === "deleting";
  }

  /** The process may have ended between the job's start and the note that nothing is owed any more. */
  #hasJob({ importId, datastoreGuid }: OwedImport, consumer: string): boolean {
    const { registry, vaultId, isJobFilled } = this.#parts;
    const augmentationType = augmentationTypeOf(consumer);
    if (!augmentationType) return false;
    const jobs = registry.listJobs(vaultId, { augmentationType, datastoreGuid });
    return jobs.some((job) => job.sourceId === importId && isJobFilled(job));
  }

  #isPostponed(result: OperationRunResult, datastoreGuid: string, consumer: string): boolean {
    const { lifetime, registry } = this.#parts;
    if (lifetime.aborted || result.status !== "failed") return true;
    // The job that was in the way may have ended meanwhile. Its end has the operation run once more.
    if (hasErrorCode(result.cause, "SQLITE_CONSTRAINT_UNIQUE")) return true;
    const type = augmentationTypeOf(consumer);
    const isBehindJob = type !== undefined && registry.findActiveJob(type, datastoreGuid) !== undefined;
    return isBehindJob || isSqliteBusyErrorInChain(result.cause);
  }
}
