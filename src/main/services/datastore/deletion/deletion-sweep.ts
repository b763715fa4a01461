/*
 * Deletes what a datastore consists of, in an order that lets a later run carry on after an
 * interruption. `run` clears dependents and vectors, then has a worker delete the blocks in
 * batches, the graph, the metadata and the row, or does it in one transaction on the main thread
 * where there is no worker pool; the folder of files goes last. Finished steps are noted in the
 * ledger in the vault, which the next run reads to skip them. Writes to the vault take turns with
 * others through the commit gate, except for a few small or best-effort ones.
 */
import { NO_ENTRY_CHANGES } from "../../../../../shared/imports/entry-changes.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { withSqliteRetry } from "../../../core/retry/sqlite-busy-retry.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { datastoreDeletionEventExists } from "../../../database/datastore-lookups.ts";
import {
  type DatastoreToDelete,
  recordDatastoreDeletion,
} from "../../../database/storage/datastore-lifecycle.ts";
import { toVaultId, vaultDatabaseName } from "../../../database/vault-names.ts";
import { finishWaitingChanges } from "../../../database/waiting-changes.ts";
import type { RunInVault, VaultWorker } from "../../../database/worker/vault-worker.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { NotFoundError } from "../../../filesystem/paths/file-system-errors.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { LinkPreviewCache } from "../../link-previews/stores/link-preview-cache.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import type { DeletionOptions, DeletionSweepOutcome } from "./deletion-records.ts";
import {
  type BlockCounts,
  type DeletionStateLedger,
  type DeletionStep,
  markDeletionStepComplete,
  readDeletionState,
} from "./deletion-state.ts";
import { giveSpaceBack, overwriteDeleted } from "./overwrite-deleted.ts";
import { type BlockSweepResult, runChunkedBlockSweep } from "./run-chunked-block-sweep.ts";
import { deleteRowWithReports } from "./worker-deletion-steps.ts";

/** Deleted within some 10 ms, for which whoever else writes to the vault has to wait. */
const BATCH_BLOCKS = 100;
/** Takes as long, since nothing of the vault is in the worker's memory yet. */
const FIRST_BATCH_BLOCKS = 10;
/**
 * With full batches of 100 this makes 20,000 blocks between two checkpoints. The main thread's
 * automatic checkpoint is off during that time, so the interval also bears on how far the log
 * grows.
 */
const CHECKPOINT_EVERY_BATCHES = 200;
/**
 * SQLite's own default, put back once the worker is done.
 */
const DEFAULT_AUTOCHECKPOINT_PAGES = 1000;
/** A guid stands in the vault's file, which may come from elsewhere: ".." would take the whole vault along. */
const SINGLE_FOLDER = /^(?!\.{1,2}$)[^/\\]+$/;
/**
 * Used for the main thread's single transaction, which has no smaller batch to fall back on when
 * the database is busy.
 */
const ROW_DELETE_RETRIES = { maxAttempts: 3, baseDelayMs: 200, maxDelayMs: 2000 };

/**
 * The counts are those the caller found for this run. For the recorded event, counts in the ledger
 * take precedence over them.
 */
export interface DeletionTarget extends BlockCounts {
  readonly datastore: DatastoreToDelete;
}

/**
 * What the sweep needs from its surroundings. `deleteDependents` runs again on each resumption, so
 * it has to cope with finding its work done.
 */
export interface DeletionSweepServices {
  readonly logger: NamedLogger;
  readonly worker: VaultWorker;
  /** Must come before the blocks: they tell which vectors are the datastore's. */
  cleanupEmbeddingsForDeletedBlocks(
    vaultId: string,
    guid: string,
    datastoreId: number,
    blockCount: number,
  ): Promise<unknown>;
  /** Whatever else holds texts of it. */
  deleteDependents(vaultId: string, datastore: DatastoreToDelete): Promise<void>;
  /**
   * Gets taken off this object and passed on as a bare function, so an implementation must not
   * rely on `this`.
   */
  isDeletionAbortRequested(): boolean;
}

/**
 * Removes a datastore that is marked as being deleted. It can be interrupted anywhere: each step finds out what is
 * left for it to do, and the datastore's own row goes last.
 */
export class DeletionSweep {
  readonly #services: DeletionSweepServices;
  readonly #api: DatabaseAPI;
  readonly #vaultId: string;
  readonly #target: DeletionTarget;
  readonly #options: DeletionOptions;
  /**
   * Read once, when the sweep is created, and not refreshed: steps finished during this run don't
   * show up here. The counts thus stay at hand after the stored ledger is gone. Create the sweep
   * only after the datastore was marked, or there is no ledger to go by.
   */
  readonly #ledger: DeletionStateLedger | undefined;

  constructor(
    services: DeletionSweepServices,
    api: DatabaseAPI,
    vaultId: string,
    target: DeletionTarget,
    options: DeletionOptions = {},
  ) {
    this.#services = services;
    this.#api = api;
    this.#vaultId = vaultId;
    this.#target = target;
    this.#options = options;
    this.#ledger = readDeletionState(api.vault(vaultId), target.datastore._id);
  }

  async run(): Promise<DeletionSweepOutcome> {
    // Stands outside the ledger's steps and before them. If it throws, no step has been noted by
    // this run and no block is gone.
    await this.#services.deleteDependents(this.#vaultId, this.#target.datastore);
    // Has no work of its own, but its note matters: once a step stands in the ledger,
    // `unmarkDatastoreDeleting` refuses to show the datastore again.
    await this.#once("detach", async () => {});
    await this.#once("vectors", () => this.#removeDerivedData());
    const workerPool = this.#services.worker.resolveWorkerPool();
    let blocksDeleted: number;
    if (workerPool) {
      // Switched off before the worker starts and restored in `finally`, so that neither an error
      // nor an abort leaves this connection without automatic checkpoints.
      this.#setAutocheckpoint(0);
      const sweep = await this.#deleteInWorker(workerPool).finally(() =>
        this.#setAutocheckpoint(DEFAULT_AUTOCHECKPOINT_PAGES),
      );
      // The files stay as well, since the run that takes the deletion up again gets to them at its
      // end.
      if (sweep.aborted) {
        this.#logger.info("[DatastoreService] Block sweep aborted; deletion will resume", this.#names);
        return { blocksDeleted: sweep.deleted, filesDeleted: false, aborted: true };
      }
      blocksDeleted = sweep.deleted;
    } else {
      this.#logger.warn("[DatastoreService] WorkerPoolSubsystem not available, using sync deletion");
      blocksDeleted = await this.#deleteDatastoreSync();
      await this.#inTurn(() => this.#recordDeletion());
    }
    // False comes out in three cases: the caller wanted to keep the files, the guid is no plain
    // folder name, or the deletion failed. "abc" passes the pattern; "a/b", ".." and an empty guid
    // don't, and then no path is built from them.
    const { deleteFiles = true } = this.#options;
    const filesDeleted =
      deleteFiles && SINGLE_FOLDER.test(this.#target.datastore.guid) && (await this.#deleteFiles());
    return { blocksDeleted, filesDeleted, aborted: false };
  }

  get #logger(): NamedLogger {
    return this.#services.logger;
  }

  get #names() {
    const { _id: datastoreId, guid: datastoreGuid } = this.#target.datastore;
    return { vaultId: this.#vaultId, datastoreId, datastoreGuid };
  }

  /**
   * Runs the work first and notes it afterwards. An interruption between the two makes the next
   * run repeat the work, so each step must bear being done twice. The comparison is with
   * undefined, so that a step noted with time 0 counts as done.
   */
  async #once(step: DeletionStep, work: () => Promise<unknown>): Promise<void> {
    if (this.#ledger?.steps[step] !== undefined) {
      this.#logger.debug(`[DatastoreService] Skipping ${step} step; already complete (resume)`, this.#names);
      return;
    }
    await work();
    await this.#complete(step);
  }

  async #complete(step: DeletionStep): Promise<void> {
    // A missing note costs the next run some repeated work and nothing else, so it doesn't stop
    // the deletion.
    try {
      await writeWithoutStalling(
        () => this.#api.vault(this.#vaultId),
        (vault) => markDeletionStepComplete(vault, this.#target.datastore._id, step, Date.now()),
      );
    } catch (error) {
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.warn(`[DatastoreService] Failed to mark ${step} step complete`, details);
    }
  }

  async #removeDerivedData(): Promise<void> {
    const { _id, guid } = this.#target.datastore;
    // Cancelling the jobs is optional: a failure is logged and the sweep goes on. The cleanup of
    // the vectors below is not: its error leaves `run` before the step is noted and before any
    // block is deleted, so the blocks are still there to tell which vectors to remove.
    try {
      const augmentation = findService(ServiceTokens.AugmentationSubsystem) as
        | AugmentationSubsystem
        | undefined;
      // Without the subsystem, or without an answer from it, this counts as 0 cancelled jobs.
      const { cancelled = 0 } = (await augmentation?.cancelJobsForDatastore(this.#vaultId, guid)) ?? {};
      if (cancelled > 0) {
        this.#logger.info("[DatastoreService] Cancelled augmentation jobs", { ...this.#names, cancelled });
      }
    } catch (error) {
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] Failed to cancel augmentation jobs for datastore", details);
    }
    const { blockCount } = this.#target;
    await this.#services.cleanupEmbeddingsForDeletedBlocks(this.#vaultId, guid, _id, blockCount);
  }

  // The next write of the main thread would otherwise move into the file all that the worker has written by then.
  #setAutocheckpoint(pages: number): void {
    // The setting belongs to this connection, not to the file, so the worker's own connection is
    // not affected.
    this.#api.vault(this.#vaultId).raw.pragma(`wal_autocheckpoint = ${pages}`);
  }

  /**
   * The order carries the resumption: blocks, graph, event, metadata, overwriting, row. If the run
   * ends after the metadata went, the next one finds no ledger and goes through all steps again;
   * they find little left, and the check in `#recordDeletion` prevents a second event.
   */
  async #deleteInWorker(workerPool: WorkerPoolSubsystem): Promise<BlockSweepResult> {
    const { _id: datastoreId, guid: datastoreGuid } = this.#target.datastore;
    const names = { datastoreId, datastoreGuid };
    const run = await this.#services.worker.open(workerPool, this.#vaultId);
    // Takes the commit gate for each single operation. The block sweep gets the bare `run`
    // instead, because its callbacks acquire and release the gate themselves.
    const runInTurn: RunInVault = (operation, params) => this.#inTurn(() => run(operation, params));
    // Stays like this when an earlier run has finished the blocks, so the outcome then reports 0
    // deleted by this run.
    let sweep: BlockSweepResult = { deleted: 0, aborted: false, batches: 0 };
    if (this.#ledger?.steps.blocks === undefined) {
      await this.#forgetLinkPreviews(run);
      sweep = await this.#deleteBlocksChunked(run);
      // Leaves before "blocks" is noted, so that the next run sweeps the remaining ones.
      if (sweep.aborted) return sweep;
      await this.#complete("blocks");
    }
    await this.#once("graph", () => runInTurn("deleteDatastoreGraphFinish", names));
    // Before the ledger goes, which knows how many blocks there were.
    await this.#inTurn(() => this.#recordDeletion());
    await runInTurn("deleteDatastoreMetadataPre", names);
    // As long as the row is there, an interrupted deletion is taken up again.
    const databasePath = this.#api.vault(this.#vaultId).raw.name;
    const { isDeletionAbortRequested } = this.#services;
    // Three ways lead to true: the next deletion overwrites for both, the overwriting finished, or
    // it threw and `#tidy` let that pass. Only an answer of false, as when the application ends,
    // keeps the row and reports an abort.
    const isOverwritten =
      this.#options.isFollowed ||
      (await this.#tidy(() => overwriteDeleted(runInTurn, databasePath, isDeletionAbortRequested)));
    if (!isOverwritten) return { ...sweep, aborted: true };
    await runInTurn("deleteDatastoreRow", names);
    // The answer is ignored: the row is gone, and with it the mark by which a deletion would be
    // taken up again.
    await this.#tidy(() => giveSpaceBack(runInTurn, isDeletionAbortRequested));
    await this.#truncateLog(run);
    return sweep;
  }

  /**
   * An error counts as done, because untidied space must not keep the datastore's row in the vault
   * for good.
   */
  async #tidy(work: () => Promise<boolean>): Promise<boolean> {
    try {
      return await work();
    } catch (error) {
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] Free space is left to maintenance", details);
      return true;
    }
  }

  /** Of pages that no entry names any more, also because an update has removed it. */
  async #forgetLinkPreviews(run: RunInVault): Promise<void> {
    const connect = () => this.#api.vault(this.#vaultId);
    const write = <Result>(work: (vault: QueryConnection) => Result) => writeWithoutStalling(connect, work);
    const vault = { connect, write };
    try {
      // One cheap look spares vaults without any preview the search in the worker.
      if (connect().get("SELECT 1 FROM link_preview LIMIT 1")) {
        const ids = await this.#findLonePreviews(run);
        if (ids.length > 0) await new LinkPreviewCache(vault).forget(ids);
      }
      const { LinkPreviewResourceStore } = await import(
        "../../link-previews/stores/link-preview-resource-store.ts"
      );
      const place = { vaultId: toVaultId(this.#vaultId), fsApi: this.#openFiles(), vault };
      await new LinkPreviewResourceStore(place).deleteUnused();
    } catch (error) {
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] Previews of web pages were left behind", details);
    }
  }

  /** None when the application ends meanwhile: whoever takes up the deletion looks for them again. */
  async #findLonePreviews(run: RunInVault): Promise<readonly string[]> {
    // The `search` of one answer goes into the next call as it is, until an answer comes without
    // it. Since each round is a call of its own, a wish to abort is noticed between two rounds.
    let lone = await run("findLonePreviews");
    while (lone?.search && !this.#services.isDeletionAbortRequested()) {
      lone = await run("findLonePreviews", { search: lone.search });
    }
    return lone?.ids ?? [];
  }

  /**
   * An import may write for longer than anybody waits for a locked database. Unlike the blocks, what follows them takes
   * only moments, and doesn't let each import pass that the user has begun since.
   */
  async #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    // Acquired outside the `try`: if that fails, there is no turn to release. The `finally` gives
    // the turn back when the work throws, as other writers would wait on it otherwise.
    const gate = getVaultCommitGate();
    await gate.acquire(this.#vaultId, "manual");
    try {
      return await work();
    } finally {
      gate.release(this.#vaultId);
    }
  }

  async #deleteBlocksChunked(run: RunInVault): Promise<BlockSweepResult> {
    const { isDeletionAbortRequested } = this.#services;
    const { onProgress } = this.#options;
    const vaultId = this.#vaultId;
    const total = this.#target.blockCount;
    const datastoreId = this.#target.datastore._id;
    // Doubles after each batch up to the limit: 10, 20, 40, 80, 100, 100. It starts small again
    // with each run, as each opens its vault in the worker anew.
    let batchSize = FIRST_BATCH_BLOCKS;
    const gate = getVaultCommitGate();
    const databasePath = this.#api.vault(vaultId).raw.name;
    this.#logger.debug("[DatastoreService] Starting chunked block sweep", {
      ...this.#names,
      total,
      batchSize: BATCH_BLOCKS,
    });
    return runChunkedBlockSweep(
      {
        // Waits for the pending changes first and takes the gate afterwards; the other way round
        // it would hold up other writers while waiting.
        async acquireGate() {
          await finishWaitingChanges(databasePath);
          await gate.acquire(vaultId, "auto");
        },
        releaseGate: () => gate.release(vaultId),
        // The size grows only after a call that succeeded, so a batch that throws leaves it as it
        // was. A missing answer counts as 0 blocks.
        async deleteBatch() {
          const batch = { datastoreId, batchSize };
          const result = await run("deleteDatastoreBlockBatch", batch);
          batchSize = Math.min(2 * batchSize, BATCH_BLOCKS);
          return result?.blocksDeleted ?? 0;
        },
        checkpoint: () => emptyLog(run),
        onProgress: (deletedBlocks, totalBlocks) => onProgress?.({ deletedBlocks, totalBlocks }),
        shouldAbort: isDeletionAbortRequested,
      },
      { total, checkpointEveryBatches: CHECKPOINT_EVERY_BATCHES },
    );
  }

  /** Only where there are no worker threads: it holds up the main thread until the last block is gone. */
  async #deleteDatastoreSync(): Promise<number> {
    // Counted before the deletion, since afterwards there is nothing left to count.
    const { _id } = this.#target.datastore;
    const vault = () => this.#api.vault(this.#vaultId);
    const { blocks } = vault().get<{ blocks: number }>(
      "SELECT count(*) AS blocks FROM block WHERE datastore = ?",
      _id,
    )!;
    // One transaction for the whole datastore: an attempt that fails is rolled back, and the next
    // of at most three starts from the full state.
    await withSqliteRetry(
      async () => vault().transaction(() => deleteRowWithReports(vault(), _id)),
      ROW_DELETE_RETRIES,
    );
    try {
      vault().run("INSERT INTO fts_block(fts_block) VALUES('optimize')");
    } catch {
      // Searches are as right as before, only slower.
    }
    // Has an effect only in a file set up for incremental auto-vacuum; elsewhere SQLite ignores
    // it. It comes after the transaction, when the pages are really free.
    vault().raw.exec("PRAGMA incremental_vacuum");
    return blocks;
  }

  async #recordDeletion(): Promise<void> {
    const { guid, name, datasourceName } = this.#target.datastore;
    // The ledger's counts come from before the first block went. If 200 of 500 blocks were deleted
    // before an interruption, the event of the resumed run still says 500.
    const { blockCount, rootBlockCount, entryCount } = this.#ledger?.counts ?? this.#target;
    try {
      // A run may be interrupted between this event and the removal of the row. The next one then
      // finds the event by its guid and leaves it at that.
      if (await datastoreDeletionEventExists(this.#api, this.#vaultId, guid)) {
        this.#logger.debug("[DatastoreService] Terminal delete event already recorded; skipping re-emit", {
          ...this.#names,
        });
        return;
      }
      const recorded = await recordDatastoreDeletion(this.#api, {
        vaultId: this.#vaultId,
        datastoreGuid: guid,
        deletedBlocks: blockCount,
        deletedRootBlocks: rootBlockCount,
        metadata: JSON.stringify({
          datastoreName: name,
          datasourceName,
          deletedAt: new Date().toISOString(),
          ...(entryCount !== undefined && { entries: { ...NO_ENTRY_CHANGES, removed: entryCount } }),
        }),
      });
      // Thrown to the `catch` just below, so that a reported failure and an exception are logged
      // alike. Neither stops the deletion.
      if (!recorded.success) throw new Error(recorded.error);
    } catch (error) {
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.error("[DatastoreService] Failed to record delete event", details);
    }
  }

  async #truncateLog(run: RunInVault): Promise<void> {
    try {
      // TRUNCATE also cuts the log file down to zero bytes, while other checkpoints leave its size
      // as it is. If it fails, the datastore is still deleted.
      await run("walCheckpoint", { mode: "TRUNCATE", beginsNextLog: true });
    } catch (error) {
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.warn("[DatastoreService] Post-sweep WAL truncate failed", details);
    }
  }

  /** Answers whether none are left. Where that fails, as on a drive that is away, the next opening of the vault sees to it. */
  async #deleteFiles(): Promise<boolean> {
    // The guid becomes a part of the path as it stands, and the deletion below is recursive. Call
    // this only after the guid has matched `SINGLE_FOLDER`, as `run` does.
    const folder = `vault://${vaultDatabaseName(this.#vaultId)}/datastores/${this.#target.datastore.guid}`;
    try {
      await this.#openFiles().deleteDirectory(folder, { recursive: true });
      this.#logger.info("[DatastoreService] Datastore files deleted", this.#names);
      return true;
    } catch (error) {
      // Not every datastore has files.
      if (error instanceof NotFoundError) return true;
      const details = { ...this.#names, error: messageOf(error) };
      this.#logger.error("[DatastoreService] Failed to delete datastore files", details);
      return false;
    }
  }

  #openFiles(): FileSystemAPI {
    const fileSystem = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
    return new FileSystemAPI(this.#api.context, fileSystem);
  }
}

/** The log starts anew only once all of it is in the file, also what others have written during the first attempt. */
async function emptyLog(run: RunInVault): Promise<void> {
  await run("walCheckpoint");
  await run("walCheckpoint", { beginsNextLog: true });
}
