/*
 * Makes one cleaning pass over a vault, comparing folders, delete operations, augmentation jobs
 * and vectors with the set of live GUIDs. `run` first surfaces the capped deletions, then reads
 * that set, and without it reclaims nothing. `#reclaim` passes the set on to the single steps, of
 * which a busy vault gets only the closing of stale operations. The steps run one after another
 * inside `#attempt`, which turns a failure into an entry of the shared `#report` and lets the pass
 * go on.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { InterruptedDelete } from "../deletion/deletion-state.ts";
import {
  type DatastoreDirEntry,
  type DeleteOperation,
  type StaleDeleteOperation,
  selectOrphanDatastoreDirs,
  selectOrphanVectorDatastoreIds,
  selectStaleDeleteOperations,
} from "./select-orphans.ts";

type Guids = ReadonlySet<string>;

/** What one pass can do to its vault. */
export interface StorageReconcilerDeps {
  /**
   * Called detached from its object, as are the listing, filtering and vector functions that get
   * destructured below, so an implementation can't rely on `this`.
   */
  now(): number;
  readonly logger: NamedLogger;
  /**
   * An exception counts as busy.
   */
  isBusy(): boolean;
  /**
   * Asked once, after the live GUIDs were read. Without this function the pass goes on.
   */
  isStopped?(): boolean;
  scanCappedDeletes(): Promise<readonly InterruptedDelete[]>;
  /**
   * Not called for an empty list.
   */
  surfaceCappedDeletes(capped: readonly InterruptedDelete[]): void;
  /** The datastores of any status, or nothing when they can't be told. */
  readLiveGuids(): Promise<Guids | null>;
  listDatastoreDirs(): Promise<readonly DatastoreDirEntry[]>;
  /** Leaves out the folders that may hold the only copy of something. */
  withoutOnlyCopies(names: readonly string[]): Promise<readonly string[]>;
  /** Answers whether the folder is gone for sure. */
  deleteDatastoreDir(name: string): Promise<boolean>;
  listDeleteOperations(): readonly DeleteOperation[];
  closeStaleDeleteOp(operation: StaleDeleteOperation): void;
  /** Answers how many jobs it ended. */
  reapStrayAugmentationJobs(liveGuids: Guids): Promise<number>;
  /** Nothing when the vectors don't tell. */
  listVectorDatastoreIds?(): Promise<readonly string[] | null>;
  /** Leaves out those that the vault's database has never known, since it may have been lost and replaced. */
  onlyFormerDatastores(guids: readonly string[]): Promise<readonly string[]>;
  /** Answers how many vectors it removed. */
  deleteVectorsForDatastore?(guid: string): Promise<number>;
  /**
   * When left out, the default of `selectOrphanDatastoreDirs` applies, which is one day.
   */
  readonly minOrphanDirAgeMs?: number;
}

export interface JobError {
  /**
   * The name of a step, or of a step and its item, such as "delete-dir:old".
   */
  readonly job: string;
  readonly error: string;
}

/**
 * The counts cover only what succeeded. A skip flag explains a count of 0 that doesn't come from a
 * lack of leftovers.
 */
export interface StorageReconcilerReport {
  readonly cappedSurfaced: number;
  readonly orphanDirsDeleted: number;
  readonly staleOpsClosed: number;
  readonly augmentationJobsReaped: number;
  readonly orphanVectorDatastoresReclaimed: number;
  readonly orphanVectorsDeleted: number;
  readonly jobErrors: readonly JobError[];
  readonly skippedOrphanReclamation: boolean;
  readonly skippedDestructiveJobsBusy: boolean;
  readonly skippedShutdown: boolean;
}

/** Removes what deletions and crashes have left of datastores that are gone. What fails is tried again the next time. */
export class StorageReconciler {
  readonly #deps: StorageReconcilerDeps;
  /**
   * Belongs to the instance and is never reset, so a second run would add its counts to those of
   * the first.
   */
  readonly #report = {
    cappedSurfaced: 0,
    orphanDirsDeleted: 0,
    staleOpsClosed: 0,
    augmentationJobsReaped: 0,
    orphanVectorDatastoresReclaimed: 0,
    orphanVectorsDeleted: 0,
    jobErrors: [] as JobError[],
    skippedOrphanReclamation: false,
    skippedDestructiveJobsBusy: false,
    skippedShutdown: false,
  };

  constructor(deps: StorageReconcilerDeps) {
    this.#deps = deps;
  }

  /** To be called once. Never fails. */
  async run(): Promise<StorageReconcilerReport> {
    const report = this.#report;
    // Needs no live GUIDs and comes first, so it happens even in a pass that then skips everything
    // else.
    await this.#attempt("surface-capped", () => this.#surfaceCappedDeletes());
    const liveGuids = await this.#readLiveGuids();
    // Only null stops the pass here. An empty set is truthy and means that no datastore is live,
    // which makes every GUID found an orphan candidate.
    if (!liveGuids) report.skippedOrphanReclamation = true;
    else if (this.#deps.isStopped?.()) report.skippedShutdown = true;
    else await this.#reclaim(liveGuids);
    this.#deps.logger.info("[StorageReconciler] pass complete", { ...report });
    return report;
  }

  async #reclaim(liveGuids: Guids): Promise<void> {
    // A failed check gives undefined, which `?? true` turns into busy: in doubt nothing is
    // deleted. The async wrapper gives `#attempt` the promise it expects.
    const isBusy = (await this.#attempt("busy-check", async () => this.#deps.isBusy())) ?? true;
    this.#report.skippedDestructiveJobsBusy = isBusy;
    if (!isBusy) await this.#attempt("orphan-dirs", () => this.#deleteOrphanDirs(liveGuids));
    // Stands outside the busy condition on purpose of the flow: the steps before and after it are
    // skipped for a busy vault, this one is not.
    await this.#attempt("stale-ops", () => this.#closeStaleOperations(liveGuids));
    if (isBusy) return;
    await this.#attempt("aug-strays", async () => {
      this.#report.augmentationJobsReaped = await this.#deps.reapStrayAugmentationJobs(liveGuids);
    });
    await this.#attempt("orphan-vectors", () => this.#deleteOrphanVectors(liveGuids));
  }

  async #surfaceCappedDeletes(): Promise<void> {
    const capped = await this.#deps.scanCappedDeletes();
    if (capped.length === 0) return;
    this.#deps.surfaceCappedDeletes(capped);
    // Set after the call, so that a failed surfacing is reported as 0.
    this.#report.cappedSurfaced = capped.length;
  }

  /**
   * Has its own `try` because a failure here costs the whole reclamation and is also logged as an
   * error. When the dependency itself answers null, the pass is skipped too, but `jobErrors` gets
   * no entry.
   */
  async #readLiveGuids(): Promise<Guids | null> {
    try {
      return await this.#deps.readLiveGuids();
    } catch (error) {
      this.#note("read-live-guids", error);
      const details = { error: messageOf(error) };
      const consequence = "live-guid read failed; skipping orphan reclamation this pass";
      this.#deps.logger.error(`[StorageReconciler] ${consequence}`, details);
      return null;
    }
  }

  async #deleteOrphanDirs(liveGuids: Guids): Promise<void> {
    const { listDatastoreDirs, minOrphanDirAgeMs, now, withoutOnlyCopies } = this.#deps;
    const entries = await listDatastoreDirs();
    // Live and recent folders drop out here, and those with a possible only copy in the next line.
    // Only what passes both is deleted.
    const orphans = selectOrphanDatastoreDirs(entries, liveGuids, now(), minOrphanDirAgeMs);
    for (const name of await withoutOnlyCopies(orphans)) {
      // Gives false for a folder that may still be there and undefined after a failure; neither is
      // counted. The next folder gets its turn in any case.
      const isGone = await this.#attempt(`delete-dir:${name}`, () => this.#deps.deleteDatastoreDir(name));
      if (isGone) this.#report.orphanDirsDeleted += 1;
    }
  }

  async #closeStaleOperations(liveGuids: Guids): Promise<void> {
    const operations = this.#deps.listDeleteOperations();
    for (const operation of selectStaleDeleteOperations(operations, liveGuids)) {
      await this.#attempt(`close-op:${operation.correlation}`, async () => {
        // Throws on failure, which skips the count below and ends only this operation's attempt.
        this.#deps.closeStaleDeleteOp(operation);
        this.#report.staleOpsClosed += 1;
      });
    }
  }

  async #deleteOrphanVectors(liveGuids: Guids): Promise<void> {
    const { deleteVectorsForDatastore, listVectorDatastoreIds, onlyFormerDatastores } = this.#deps;
    // Listing without deleting is of no use, nor the reverse, so both functions must be there.
    if (!deleteVectorsForDatastore || !listVectorDatastoreIds) return;
    // Null, for vectors that don't tell, becomes an empty list, and nothing is deleted.
    const orphans = selectOrphanVectorDatastoreIds((await listVectorDatastoreIds()) ?? [], liveGuids);
    for (const guid of await onlyFormerDatastores(orphans)) {
      await this.#attempt(`delete-vectors:${guid}`, async () => {
        const deleted = await deleteVectorsForDatastore(guid);
        // Both counts wait for the deletion. A datastore with 3 vectors adds 3 here and 1 below;
        // one whose deletion finds none still adds 1 below.
        this.#report.orphanVectorsDeleted += deleted;
        this.#report.orphanVectorDatastoresReclaimed += 1;
      });
    }
  }

  /**
   * Keeps a failure from reaching the caller. Attempts are nested: a failed item is noted under
   * its own name and the loop goes on, whereas a failed listing ends the step and is noted under
   * the step's name. Callers must take undefined as "failed", not as an answer.
   */
  async #attempt<Result>(job: string, work: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await work();
    } catch (error) {
      this.#note(job, error);
      return undefined;
    }
  }

  #note(job: string, failure: unknown): void {
    const error = messageOf(failure);
    this.#report.jobErrors.push({ job, error });
    this.#deps.logger.warn("[StorageReconciler] job failed (continuing)", { job, error });
  }
}
