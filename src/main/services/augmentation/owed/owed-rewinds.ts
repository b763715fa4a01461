/*
 * Runs the registered operations over the changes of a rewind and keeps two records of what is
 * left: the ledger's columns in the vault and the consumers waiting for the temporary database. A
 * first run comes with the event itself; a resume rebuilds that event from each ledger entry and
 * hands it to the same loop. Jobs finish later, and their completion closes both records. Consumer
 * and column share one name, which links the two. The ledger is written first, so that a failed
 * write leaves the temporary database waiting for another attempt.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { updateHealthSidecar } from "../../../features/import-v2/packages/health-sidecar.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import {
  listOwedRewindEntries,
  markOwedColumnDone,
  type OwedColumn,
  type OwedLedgerEntry,
  stillOwedColumns,
} from "../../datastore/rewind/owed-ledger.ts";
import { VAULT_DATA_ENTRIES } from "../../vault/vault-data-folder.ts";
import { rewindEventSequenceOf } from "../control/job-creator.ts";
import { type AugmentationJob, isActiveStatus } from "../jobs/augmentation-job.ts";
import { augmentationTypeOf, owedColumnForType } from "../operations/derived-data.ts";
import type { ImportOperationCompleted } from "../operations/import-operation-completed.ts";
import { listRegisteredOperations } from "../operations/operation-registry.ts";
import { isNeedless, runOperation } from "../operations/run-operation.ts";
import type { OwedParts } from "./owed-imports.ts";

/**
 * `examined` counts the entries whose work is in progress as well, so it can exceed the sum of the
 * others: an entry whose one owed column has an active job gives 1, 0 and 0.
 */
export interface OwedRewindsOutcome {
  readonly examined: number;
  readonly reenqueued: number;
  /** Whose temporary database is gone, so that what they owe can't be derived any more. */
  readonly sweptSidecar: number;
}

/**
 * Jobs and folders go by the GUID, the ledger by the numeric id.
 */
interface Datastore {
  readonly datastoreGuid: string;
  readonly datastoreId: number;
}

/**
 * Derives anew what has changed when datastores went back to an earlier state. A ledger in the vault says what is owed;
 * the temporary database with the changes stays until all of it is derived.
 */
export class OwedRewinds {
  readonly #parts: OwedParts;

  constructor(parts: OwedParts) {
    this.#parts = parts;
  }

  /** Never fails: the datastore has gone back, and what is missed here stays owed. */
  async reaugment(event: ImportOperationCompleted, onlyConsumers?: ReadonlySet<string>): Promise<void> {
    const { tempDbs, vaultId, logger } = this.#parts;
    const { importId, tempDbPath } = event;
    if (!tempDbPath) {
      logger.info("Rewind re-augmentation skipped — no rewind-diff temp DB", { importId });
      return;
    }
    try {
      // On a resume only the columns still owed are named, so the temporary database doesn't wait
      // for a consumer that is already served.
      const consumers = onlyConsumers && [...onlyConsumers];
      // Comes before the loop, because operations with nothing to derive are marked done within
      // it.
      await tempDbs.registerTempDb(vaultId, importId, tempDbPath, { consumers });
      for (const operation of listRegisteredOperations()) {
        const { consumerName } = operation;
        if (onlyConsumers && !onlyConsumers.has(consumerName)) continue;
        const result = await runOperation(operation, async () => event, logger);
        // A completed result means only that a job was created, so nothing is settled for it here;
        // that happens when the job is complete. Failures and a model switch in progress settle
        // nothing either, and a later resume takes them up.
        if (isNeedless(result)) await this.#settle(event, consumerName);
      }
    } catch (error) {
      const details = { importId, vaultId, error: messageOf(error) };
      logger.error("Rewind re-augmentation op-loop failed (owed-ledger backstop)", details);
    }
  }

  /** Does what earlier attempts have not come to, unless a job is at it. */
  async resume({ datastoreGuid, datastoreId }: Datastore): Promise<OwedRewindsOutcome> {
    const { connect, vaultDataDir, vaultId, logger } = this.#parts;
    let entries: readonly OwedLedgerEntry[];
    try {
      // When the ledger can't be read, the caller gets the same zeros as for an empty one; only
      // the warning tells them apart.
      entries = listOwedRewindEntries(connect().raw, datastoreId);
    } catch (error) {
      const details = { vaultId, datastoreGuid, error: messageOf(error) };
      logger.warn("Failed to list owed rewind entries; skipping re-enqueue", details);
      return { examined: 0, reenqueued: 0, sweptSidecar: 0 };
    }
    let reenqueued = 0;
    const swept: number[] = [];
    for (const entry of entries) {
      const columns = this.#findNeededColumns(datastoreGuid, entry);
      // Each column that is still owed has an active job for this very rewind.
      if (columns.length === 0) continue;
      if (existsSync(entry.reaugmentTempDbPath)) {
        await this.#reenqueue(datastoreGuid, entry, columns);
        // Counts entries handed on, not jobs: the loop behind it logs its errors instead of
        // throwing, and an operation may skip.
        reenqueued += 1;
      } else {
        // The entry stays in the ledger, so each later resume finds and reports it again.
        swept.push(entry.eventSequence);
        this.#reportSwept(datastoreGuid, entry, columns);
      }
    }
    // One update carries the sequences of all swept entries, for example [7, 9].
    if (swept.length > 0) {
      const datastoreDir = join(vaultDataDir, VAULT_DATA_ENTRIES.datastores, datastoreGuid);
      await updateHealthSidecar(datastoreDir, datastoreGuid, {
        derivedStateAbandoned: { detectedAt: new Date().toISOString(), rewindEventSequences: swept },
      });
    }
    return { examined: entries.length, reenqueued, sweptSidecar: swept.length };
  }

  /** To be called once a job is complete. Never fails. */
  async completeOwedLedgerForRewindJob(job: AugmentationJob): Promise<void> {
    const { tempDbs, vaultId, logger } = this.#parts;
    const { jobId, datastoreGuid, sourceId } = job;
    const rewindEventSequence = rewindEventSequenceOf(job);
    const column = owedColumnForType(job.augmentationType);
    // Jobs of ordinary imports carry no rewind sequence and have nothing in this ledger.
    if (rewindEventSequence === undefined || !column) return;
    const details = { jobId, datastoreGuid, rewindEventSequence, column };
    try {
      const cleared = await this.#markDone(datastoreGuid, rewindEventSequence, column);
      logger.info("Rewind re-augmentation owed-ledger column flipped to done", { ...details, cleared });
      // `sourceId` is the import id under which the temporary database was registered. If the
      // ledger write above throws, this is not reached and the file keeps its consumer.
      if (sourceId) await tempDbs.markConsumerDone(vaultId, sourceId, column);
    } catch (error) {
      const message = "Failed to flip rewind owed-ledger column (reconcile backstop)";
      logger.warn(message, { ...details, error: messageOf(error) });
    }
  }

  resolveDatastoreIdByGuid(datastoreGuid: string): number | undefined {
    const sql = "SELECT _id FROM datastore WHERE guid = ?";
    return this.#parts.connect().get<{ _id: number }>(sql, datastoreGuid)?._id;
  }

  /**
   * The sequence has to match as well: a job for an import or for another rewind of the same
   * datastore doesn't cover this entry's changes.
   */
  hasActiveRewindReaugmentJob(
    datastoreGuid: string,
    rewindEventSequence: number,
    column: OwedColumn,
  ): boolean {
    const { registry, vaultId } = this.#parts;
    const augmentationType = augmentationTypeOf(column);
    return registry
      .listJobs(vaultId, { augmentationType, datastoreGuid })
      .some((job) => isActiveStatus(job.status) && rewindEventSequenceOf(job) === rewindEventSequence);
  }

  /**
   * With embedding and graph owed and an embedding job active for this rewind, only graph is left.
   */
  #findNeededColumns(datastoreGuid: string, entry: OwedLedgerEntry): OwedColumn[] {
    return stillOwedColumns(entry).filter(
      (column) => !this.hasActiveRewindReaugmentJob(datastoreGuid, entry.eventSequence, column),
    );
  }

  async #reenqueue(
    datastoreGuid: string,
    entry: OwedLedgerEntry,
    columns: readonly OwedColumn[],
  ): Promise<void> {
    const { tempDbs, vaultId, logger } = this.#parts;
    const { importId, eventSequence: rewindEventSequence } = entry;
    // Gives the file more time before the new job needs it. A failure is only logged, since the
    // file was there a moment ago and the work can still succeed.
    await tempDbs.refreshTempDbTtl(vaultId, importId).catch((error) => {
      const details = { vaultId, rewindEventSequence, error: messageOf(error) };
      logger.warn("Failed to refresh owed rewind sidecar TTL (continuing)", details);
    });
    const details = { vaultId, datastoreGuid, rewindEventSequence, columns };
    logger.info("Re-enqueuing owed rewind re-augmentation", details);
    await this.reaugment(describeRewind(vaultId, datastoreGuid, entry), new Set(columns));
  }

  #reportSwept(datastoreGuid: string, entry: OwedLedgerEntry, owedColumns: readonly OwedColumn[]): void {
    const { vaultId, logger } = this.#parts;
    const { reaugmentTempDbPath, eventSequence: rewindEventSequence } = entry;
    logger.warn(
      "Owed rewind re-augmentation sidecar is gone (TTL-swept); leaving entry owed (bounded rebuild from committed tip is a follow-up)",
      { vaultId, datastoreGuid, rewindEventSequence, reaugmentTempDbPath, owedColumns },
    );
  }

  /** For an operation that has nothing to derive, such as one that is switched off. */
  async #settle(
    { importId, datastoreId, reaugment }: ImportOperationCompleted,
    consumer: string,
  ): Promise<void> {
    const { tempDbs, vaultId } = this.#parts;
    // Consumers that no job type belongs to have no ledger column. The same check makes the cast
    // below hold.
    if (reaugment && augmentationTypeOf(consumer)) {
      // The event's `datastoreId` is the GUID; the numeric id is looked up from it.
      await this.#markDone(datastoreId, reaugment.rewindEventSequence, consumer as OwedColumn);
    }
    await tempDbs.markConsumerDone(vaultId, importId, consumer);
  }

  /** Answers whether nothing is owed any more. */
  async #markDone(datastoreGuid: string, eventSequence: number, column: OwedColumn): Promise<boolean> {
    const datastoreId = this.resolveDatastoreIdByGuid(datastoreGuid);
    // The datastore's row is gone, so there is no ledger to write and nothing owed.
    if (datastoreId === undefined) return true;
    const entry = await writeWithoutStalling(this.#parts.connect, (vault) =>
      markOwedColumnDone(createQueryBuilderDatastoreMetadataKv(vault), datastoreId, eventSequence, column),
    );
    // Null means that no entry remains; otherwise another column is still owed.
    return entry === null;
  }
}

function describeRewind(
  vaultId: string,
  datastoreGuid: string,
  entry: OwedLedgerEntry,
): ImportOperationCompleted {
  const { importId, reaugmentTempDbPath, eventSequence } = entry;
  const { blocksAdded, blocksModified, blocksDeleted } = entry;
  // The ledger holds no names, so the GUID stands in for the datastore's. The sequence appears
  // twice: for sequence 7, `reaugment` carries the 7 into the job's source configuration, from
  // which the job's completion finds its ledger entry.
  return {
    importId,
    vaultId,
    eventSequence,
    datastoreId: datastoreGuid,
    datastoreName: datastoreGuid,
    datasourceName: "rewind",
    isUpdate: true,
    durationMs: 0,
    statistics: { blocksAdded, blocksModified, blocksDeleted },
    timestamp: Date.now(),
    correlation: { triggeredBy: "user" },
    tempDbPath: reaugmentTempDbPath,
    reaugment: { rewindEventSequence: eventSequence },
  };
}
