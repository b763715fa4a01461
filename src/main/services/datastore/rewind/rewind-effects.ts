/*
 * Brings files, history, vectors and tags in line once the blocks of a rewind are in the vault, or
 * discards the staged package if they never got there. The public methods take the commit marker
 * as their instruction, and the class keeps no progress of its own: what is already done is read
 * from the disk or the vault. The package is committed before the event row is recorded, and the
 * owed-ledger entry follows the row. The resource manifest needs the event folder that the commit
 * leaves behind. Committing the package and writing the manifest each take the datastore lock for
 * themselves.
 */
import { readEntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { countBlocks } from "../../../features/import-v2/blocks/count-blocks.ts";
import { acquireDatastoreLock } from "../../../features/import-v2/packages/datastore-write-lock.ts";
import { eventPackageDir } from "../../../features/import-v2/packages/event-folders.ts";
import { EventPackage } from "../../../features/import-v2/packages/event-package.ts";
import { EventPackageManager } from "../../../features/import-v2/packages/event-package-manager.ts";
import {
  type EventCommitOptions,
  METADATA_SCHEMA_VERSION,
} from "../../../features/import-v2/packages/event-package-metadata.ts";
import { faultInjector } from "../../../features/import-v2/packages/fault-injector.ts";
import { FAULT_LABELS } from "../../../features/import-v2/packages/fault-labels.ts";
import { isCommittedEvent } from "../../../features/import-v2/packages/is-committed-event.ts";
import { waitForDatastoreLock } from "../../../features/import-v2/packages/wait-for-datastore-lock.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { createRawDatastoreMetadataKv } from "../datastore-metadata-kv.ts";
import { buildOwedLedgerEntry, readOwedLedgerEntry, writeOwedLedgerEntry } from "./owed-ledger.ts";
import { recordRewindEvent } from "./record-rewind-event.ts";
import { restoreRewindTagOverlays } from "./restore-tags.ts";
import type { DerivedStateClearPlan, RewindCommitMarker, RewindEventData } from "./rewind-marker.ts";
import { persistRewindResourceManifest, restoreRewindResourceSet } from "./rewind-resources.ts";
import { removeRewindSidecar } from "./rewind-sidecar.ts";
import { hashRewindBlockTuple, type LiveBlockState, type RewindBlockTuple } from "./rewind-witnesses.ts";
import { spareRevivedBlocks } from "./spare-revived-blocks.ts";
import { readWrittenRewind } from "./written-rewind.ts";

/** The vectors are reached from the main part alone. */
export type ClearRemovedVectors = (plan: DerivedStateClearPlan, datastoreGuid: string) => Promise<void>;

export interface RewoundDatastore {
  readonly vault: WorkerDbClient;
  /** The vault's data folder. */
  readonly vaultPath: string;
  /**
   * The folder whose committed events and lock are used here; staged packages are found through
   * `vaultPath` instead.
   */
  readonly datastoreDir: string;
  readonly clearRemovedVectors: ClearRemovedVectors;
}

const log = OTelLoggerFactory.getLogger("kestrune.services.datastore.rewind-reconcile-effects");

/**
 * A parent is told by its `source_uid`, not by its row number, because row numbers differ in a
 * rebuilt database and the hash of an unchanged block would differ with them. The left join keeps
 * root blocks, whose `container` comes out null. The columns have to fit `RewindBlockTuple`, from
 * which the hashes are made.
 */
const SELECT_LIVE_BLOCK = `
  SELECT b.content, b.metadata, b.structure_type, parent.source_uid AS container, b.sequence, b.is_boundary, b.is_entry
  FROM block AS b LEFT JOIN block AS parent ON parent._id = b.container
  WHERE b.source_uid = ? AND b.datastore = ?`;

/**
 * The steps that bring files, history, vectors and tags in line with the blocks that a rewind has written. Each may be
 * repeated, so that a rewind which was interrupted ends by the same steps as any other.
 */
export class RewindEffects {
  readonly #datastore: RewoundDatastore;
  readonly #packages: EventPackageManager;

  constructor(datastore: RewoundDatastore) {
    this.#datastore = datastore;
    this.#packages = new EventPackageManager(datastore.vaultPath);
  }

  /** Whether the vault itself says that it holds the blocks of this rewind. */
  isWritten({ datastoreGuid, eventGuid }: RewindCommitMarker): boolean {
    // A datastore without a row counts as not written. The note in the vault has to equal this
    // marker's `eventGuid`, so the note of another rewind gives false as well.
    const datastoreId = this.#findDatastoreId(datastoreGuid);
    return datastoreId !== undefined && readWrittenRewind(this.#vault.db, datastoreId) === eventGuid;
  }

  /**
   * The hashes come in the order of `contentWitnesses`, so hash number i can be held against `tip`
   * and `stateN` of witness i. A block that is gone gives null, as in the witnesses: where `tip`
   * is a hash and `stateN` is null, a live null fits the restored state and a live hash equal to
   * `tip` fits the old one.
   */
  probeLiveBlockState({ datastoreGuid, preMutationFingerprint }: RewindCommitMarker): LiveBlockState {
    const datastoreId = this.#findDatastoreId(datastoreGuid);
    // Without a datastore row the list is empty and not filled with nulls, so it can be shorter
    // than the list of witnesses.
    if (datastoreId === undefined) return { liveBlockCount: 0, liveWitnessHashes: [] };
    const liveWitnessHashes = preMutationFingerprint.contentWitnesses.map(({ sourceUid }) => {
      const block = this.#vault.db.get<RewindBlockTuple>(SELECT_LIVE_BLOCK, sourceUid, datastoreId);
      return block ? hashRewindBlockTuple(block) : null;
    });
    return { liveBlockCount: countBlocks(this.#vault.db, datastoreId), liveWitnessHashes };
  }

  /**
   * Meant for a marker whose blocks are still those of the tip. Once they have changed, the staged
   * package and the sidecar are what the later steps work from, and must not be thrown away.
   */
  async rollbackStagedPackage(marker: RewindCommitMarker): Promise<void> {
    const { datastoreGuid, newEventSequence, derivedStateClearPlan } = marker;
    const reason = "The rewind was interrupted before it changed anything";
    // A committed package is a part of the history, and attachments without one are those of an interrupted import.
    await this.#packages.rollbackEventPackage(this.#stagedPackage(marker), reason);
    if (derivedStateClearPlan) await removeRewindSidecar(derivedStateClearPlan.reaugmentTempDbPath);
    log.info("Rewind roll-back: discarded staged package (live blocks intact at T)", {
      datastoreGuid,
      newEventSequence,
    });
  }

  /**
   * May run again after a crash: a package already in place counts as committed, an existing event
   * row is left alone, and so is an existing ledger entry. The package comes first because the
   * content of the row depends on whether there is one.
   */
  async rollForwardCommitPackageAndEventRow(marker: RewindCommitMarker): Promise<void> {
    const { datastoreGuid, newEventSequence, targetSequence, sourceTipSequence, eventGuid } = marker;
    const details = { datastoreGuid, newEventSequence, targetSequence, sourceTipSequence };
    const isPackaged = await this.#commitPackage(marker);
    // A row that exists stays as it is, even if the package has been lost since; the degraded form
    // is only written where the row is still missing.
    if (!this.#isRecorded(marker)) {
      const eventData = isPackaged ? marker.eventData : toDegraded(marker);
      // Both changes to the event data can meet: a lost package in a rebuilt database gives
      // metadata with `degraded` as well as `hasForeignNumbers`.
      const isOwn = this.isWritten(marker);
      await recordRewindEvent(this.#vault, eventGuid, isOwn ? eventData : withForeignNumbers(eventData));
      log.info("Rewind roll-forward: recorded base event + event_rewind row", details);
      if (!isPackaged) {
        log.error(
          "[rewind-reconcile] DEGRADED roll-forward: package bytes lost; recorded event_rewind as no_package and " +
            "cleared the marker (datastore-health invariant: chronology row present, on-disk package missing)",
          { ...details, phase: marker.phase },
        );
      }
    }
    // An interruption here leaves the row without its ledger entry. The next run skips the row but
    // still reaches the entry, because that call stands outside the `if`.
    faultInjector.maybeThrow(FAULT_LABELS.REWIND_AFTER_EVENT_ROW_BEFORE_OWED);
    this.#writeOwedLedgerEntry(marker);
  }

  /**
   * Has to follow `rollForwardCommitPackageAndEventRow`, which puts the event folder in its place.
   */
  async rollForwardResourceManifest(marker: RewindCommitMarker): Promise<void> {
    const { importId, datastoreGuid, newEventSequence, sourceTipSequence, resourceManifestPlan } = marker;
    const { datastoreDir } = this.#datastore;
    // With the package lost there is no folder to hold a manifest. Returning instead of throwing
    // lets the caller go on to the vectors and tags.
    if (!(await pathExists(eventPackageDir(datastoreDir, newEventSequence)))) {
      log.warn("[rewind-reconcile] Skipping plane-2 manifest: events dir absent (degraded/no-package)", {
        datastoreGuid,
        newEventSequence,
      });
      return;
    }
    // Built from the plan before the lock is taken, so that the lock is held for the writing
    // alone.
    const set = restoreRewindResourceSet(resourceManifestPlan);
    await this.#withLock(marker, () =>
      persistRewindResourceManifest({
        datastoreDir,
        datastoreGuid,
        newEventSequence,
        sourceTipSequence,
        importId,
        set,
      }),
    );
  }

  async clearRemovedVectors({
    derivedStateClearPlan: plan,
    datastoreGuid,
  }: RewindCommitMarker): Promise<void> {
    // Looks at removals alone: a plan with 0 removed and 5 modified blocks ends here, while its 5
    // modified blocks are still noted in the owed ledger.
    if (!plan || plan.removedBlockCount === 0) return;
    // Comes before the callback, which gets the same `plan`: a vector that has been cleared can't
    // be spared afterwards.
    spareRevivedBlocks(this.#vault.db, plan);
    await this.#datastore.clearRemovedVectors(plan, datastoreGuid);
  }

  /**
   * Runs also when the plan counts no changed block; a missing plan or a missing datastore row is
   * what ends it early.
   */
  restoreTags({ derivedStateClearPlan: plan, datastoreGuid }: RewindCommitMarker): void {
    if (!plan) return;
    const datastoreId = this.#findDatastoreId(datastoreGuid);
    if (datastoreId === undefined) {
      log.warn("[rewind-reconcile] Cannot restore tags: datastore row not found", { datastoreGuid });
      return;
    }
    restoreRewindTagOverlays({ plan, datastoreId, liveDb: this.#vault.db });
  }

  /** Nobody needs the changes of a rewind that owes nothing. */
  async discardSidecar({ derivedStateClearPlan: plan }: RewindCommitMarker): Promise<void> {
    // If a block did change, the ledger entry names this very file, so it has to stay. Counts of
    // 0, 0 and 0 remove it; a single added block keeps it.
    if (plan && !changesBlocks(plan)) await removeRewindSidecar(plan.reaugmentTempDbPath);
  }

  get #vault(): WorkerDbClient {
    return this.#datastore.vault;
  }

  /**
   * The row number is looked up by guid on each call, because it holds for one database file only;
   * the `datastoreId` kept in the marker may come from another.
   */
  #findDatastoreId(guid: string): number | undefined {
    return this.#vault.db.get<{ _id: number }>("SELECT _id FROM datastore WHERE guid = ?", guid)?._id;
  }

  /**
   * Asks by the place in the history, datastore and sequence, and not by `eventGuid`.
   */
  #isRecorded({ datastoreGuid, newEventSequence }: RewindCommitMarker): boolean {
    const sql = "SELECT 1 FROM event_rewind WHERE datastore_guid = ? AND event_sequence = ?";
    return this.#vault.db.get(sql, datastoreGuid, newEventSequence) !== undefined;
  }

  /** False when the package is neither where it was made nor where it belongs. */
  async #commitPackage(marker: RewindCommitMarker): Promise<boolean> {
    const { datastoreGuid, newEventSequence } = marker;
    const event = this.#stagedPackage(marker);
    // A missing staging folder means either that an earlier run has already committed the package
    // or that its bytes are lost; the committed events tell which.
    if (!(await pathExists(event.basePath))) {
      return isCommittedEvent(this.#datastore.datastoreDir, newEventSequence);
    }
    await this.#withLock(marker, () => this.#packages.commitEventPackage(event, describeChanges(marker)));
    log.info("Rewind roll-forward: committed staged package", { datastoreGuid, newEventSequence });
    return true;
  }

  /**
   * Builds the package object anew from the marker, since nothing in memory outlives a restart.
   * The folder follows from guid and sequence, so both must be those it was staged with. Sequence
   * 8 gets 7 as `previousSequence`; sequence 1 has no predecessor and leaves the field out.
   */
  #stagedPackage(marker: RewindCommitMarker): EventPackage {
    const { importId, datastoreGuid, newEventSequence: sequence, startedAt } = marker;
    return new EventPackage(this.#packages.getStagingEventDir(datastoreGuid, sequence), {
      schemaVersion: METADATA_SCHEMA_VERSION,
      importId,
      sequence,
      datastoreGuid,
      startedAt,
      datasourceName: "rewind",
      importType: "update",
      status: "pending",
      ...(sequence > 1 && { previousSequence: sequence - 1 }),
    });
  }

  /** The blocks have changed for good by now: what is not noted here is only found out of date later. */
  #writeOwedLedgerEntry(marker: RewindCommitMarker): void {
    const { datastoreGuid, importId, newEventSequence, derivedStateClearPlan: plan } = marker;
    if (!plan || !changesBlocks(plan)) return;
    const details = { datastoreGuid, newEventSequence };
    // Errors end in the log and not with the caller: the event row is recorded by now, and a
    // failed note must not hold back the remaining steps.
    try {
      const datastoreId = this.#findDatastoreId(datastoreGuid);
      if (datastoreId === undefined) {
        log.warn("[rewind-reconcile] Cannot re-write owed ledger: datastore row not found", details);
        return;
      }
      const notes = createRawDatastoreMetadataKv(this.#vault.raw);
      // An entry for this sequence is kept as it stands, so a repeated step doesn't write over it.
      if (readOwedLedgerEntry(notes, datastoreId, newEventSequence)) return;
      // The removed blocks alone fill `blockCount`, and `blocksDeleted` too: 4 removed, 2 added
      // and 1 modified give a `blockCount` of 4, not 7.
      const { removedBlockCount: blockCount, blocksAdded, blocksModified, graphScheduled } = plan;
      // A plan without its own `reaugmentImportId` falls back to the import id of the rewind.
      const { reaugmentImportId = importId, reaugmentTempDbPath } = plan;
      const entry = buildOwedLedgerEntry({
        newEventSequence,
        blockCount,
        blocksAdded,
        blocksModified,
        blocksDeleted: blockCount,
        embeddingEnabled: true,
        graphEnabled: graphScheduled,
        importId: reaugmentImportId,
        reaugmentTempDbPath,
      });
      if (entry) this.#vault.db.transaction(() => writeOwedLedgerEntry(notes, datastoreId, entry));
      log.info("Wrote rewind re-augmentation owed-ledger entry", { ...details, blockCount, graphScheduled });
    } catch (error) {
      log.error(
        "Failed to write rewind owed-ledger entry; the reconcile and the vector-orphan reconciler are the backstops",
        { ...details, error: messageOf(error) },
      );
    }
  }

  /**
   * Releases the lock also when `work` throws. It is taken once for each piece of work, so another
   * holder may come in between the package commit and the manifest.
   */
  async #withLock<Result>({ importId }: RewindCommitMarker, work: () => Promise<Result>): Promise<Result> {
    const { datastoreDir } = this.#datastore;
    const lock = await waitForDatastoreLock(() => acquireDatastoreLock(datastoreDir, { importId }));
    try {
      return await work();
    } finally {
      await lock.release();
    }
  }
}

/**
 * Decides both whether a ledger entry is written and whether the sidecar is kept. The two must go
 * by the same test, or an entry could name a file that has been removed.
 */
function changesBlocks({ removedBlockCount, blocksAdded, blocksModified }: DerivedStateClearPlan): boolean {
  return removedBlockCount + blocksAdded + blocksModified > 0;
}

/** The marker knows all that the package's own description tells, also when the rewind was interrupted. */
function describeChanges({ eventData, preMutationFingerprint }: RewindCommitMarker): EventCommitOptions {
  const { addedBlocks, changedBlocks, deletedBlocks, unchangedBlocks } = eventData;
  // Deleted root blocks don't count towards `rootBlockCount`, as they are gone afterwards: 2
  // added, 1 changed, 3 deleted and 10 unchanged give 13.
  const { addedRootBlocks, changedRootBlocks, deletedRootBlocks, unchangedRootBlocks } = eventData;
  // Falls back to the count foreseen for the restored state when none was stored. `??` lets a real
  // 0 stand, so a datastore taken back to empty is told as 0 blocks.
  const blockCount = eventData.reconstructedBlockCount ?? preMutationFingerprint.stateNBlockCount;
  const entries = readEntryChanges(eventData.metadata);
  const empty = emptyImportStatistics();
  return {
    statistics: {
      ...empty,
      datastore: {
        blockCount,
        rootBlockCount: addedRootBlocks + changedRootBlocks + unchangedRootBlocks,
        wordCount: eventData.wordCount,
        charCount: eventData.characterCount,
      },
      activity: {
        ...empty.activity,
        blocksAdded: addedBlocks,
        blocksModified: changedBlocks,
        blocksDeleted: deletedBlocks,
        blocksUnchanged: unchangedBlocks,
        rootBlocksAdded: addedRootBlocks,
        rootBlocksModified: changedRootBlocks,
        rootBlocksDeleted: deletedRootBlocks,
        rootBlocksUnchanged: unchangedRootBlocks,
      },
      ...(entries && { entries }),
    },
    diffStats: {
      totalBlocks: blockCount,
      added: addedBlocks,
      modified: changedBlocks,
      deleted: deletedBlocks,
      unchanged: unchangedBlocks,
    },
  };
}

/** The database was rebuilt or put back since: blocks have other numbers in it than the package tells. */
function withForeignNumbers(eventData: RewindEventData): RewindEventData {
  // Returns a copy, so the marker's own `eventData` stays as it was; other keys in the metadata
  // are kept.
  return {
    ...eventData,
    metadata: JSON.stringify({ ...parseRecord(eventData.metadata), hasForeignNumbers: true }),
  };
}

/**
 * Describes the same event as one without a package: the counts stay, the path becomes null, and
 * the reason joins the metadata that is already there.
 */
function toDegraded({ eventData }: RewindCommitMarker): RewindCommitMarker["eventData"] {
  const metadata = {
    ...parseRecord(eventData.metadata),
    degraded: true,
    noPackageReason: "package-bytes-lost-at-reconcile",
  };
  return { ...eventData, noPackage: 1, eventPackagePath: null, metadata: JSON.stringify(metadata) };
}
