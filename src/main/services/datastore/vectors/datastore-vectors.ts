import { setImmediate as afterOtherWork } from "node:timers/promises";
import { resolveVaultDb } from "../../../database/resolve-vault-db.ts";
import type { VaultWorker } from "../../../database/worker/vault-worker.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { iterateRowsWithinBudget } from "../../../libs/iterate-rows-within-budget.ts";
import type { CollectionTask, EmbedTaskResult } from "../../embeddings/embed-task.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import {
  type BlockVectorRemoval,
  deleteBlockVectors,
  deleteLanceDbBlockVectors,
} from "./delete-block-vectors.ts";
import { type CollectionTaskServices, runCollectionTask } from "./run-collection-task.ts";
import { HARD_DELETE_DELAY_MS, SemanticCleanUp } from "./semantic-clean-up.ts";

/** Few enough for one page's work to stay unnoticed on the main thread. */
export const BLOCK_GUID_PAGE_ROWS = 500;

/** What a compaction has given back. */
export type CompactionStats = NonNullable<EmbedTaskResult["optimizeStats"]>;

export interface CollectionOptimization {
  /** In milliseconds since the Unix epoch: what only older states of the collection need is removed. */
  readonly cleanupOlderThanMs?: number;
  /** Also removes what writes have left that were cut off. It goes with older states, unless this is false. */
  readonly deleteUnverified?: boolean;
}

/** Counts the vectors whose space a later compaction gives back. */
type RecordDeletions = (vaultId: string, deletedCount: number) => Promise<void>;

const NEXT_PAGE =
  "SELECT _id, source_uid FROM block WHERE datastore = ? AND _id > ? ORDER BY _id ASC LIMIT ?";

const OBSTACLES = {
  workerPoolMissing: "Skipping LanceDB vector cleanup; worker pool unavailable",
  databaseMissing: "Skipping LanceDB vector cleanup; database infrastructure unavailable",
  rootPathUnknown: "Skipping LanceDB vector cleanup; could not resolve root path",
  failed: "LanceDB vector cleanup worker failed",
};

/** Removes the vectors of deleted datastores from wherever the vault keeps them. */
export class DatastoreVectors {
  readonly #services: DatastoreServices;
  readonly #worker: VaultWorker;
  readonly #recordVectorCompactionDeletions: RecordDeletions | undefined;

  constructor(
    services: DatastoreServices,
    worker: VaultWorker,
    recordVectorCompactionDeletions?: RecordDeletions,
  ) {
    this.#services = services;
    this.#worker = worker;
    this.#recordVectorCompactionDeletions = recordVectorCompactionDeletions;
  }

  /**
   * Must run while the datastore's blocks still exist: nothing else tells which vectors are its own. It never fails;
   * vectors that it leaves behind are found later by their datastore's id.
   */
  async cleanupEmbeddingsForDeletedBlocks(
    vaultId: string,
    guid: string,
    datastoreId: number,
    blockCount: number,
  ): Promise<void> {
    if (blockCount === 0) return;
    try {
      const isLanceDb = this.#services.vectorInfra?.provider.name === "lancedb";
      if (isLanceDb && (await this.tryPredicateDeleteDatastoreVectors(vaultId, guid))) {
        this.#services.logger.debug("[DatastoreService] Vector cleanup via datastoreId predicate", { guid });
        return;
      }
      const visited = await this.forEachDeletedBlockGuidPage(vaultId, datastoreId, (blockGuids) =>
        this.#cleanUpPage(vaultId, guid, blockGuids),
      );
      this.#services.logger.debug("[DatastoreService] Vector cleanup completed", { guid, visited });
    } catch (error) {
      this.#services.logger.error(
        "[DatastoreService] Failed to clean up embeddings — vectors may be orphaned until M3 reconciliation",
        { guid, error },
      );
    }
  }

  /** The same for derived texts. They move between datastores, and their vectors may still lie under a former one. */
  async cleanupEmbeddingsOfTexts(vaultId: string, blockGuids: readonly string[]): Promise<void> {
    try {
      for (const page of chunksOf(blockGuids, BLOCK_GUID_PAGE_ROWS)) {
        await this.#cleanUpPage(vaultId, undefined, page);
        await afterOtherWork();
      }
    } catch (error) {
      this.#services.logger.error("[DatastoreService] Vectors of derived texts are left", { vaultId, error });
    }
  }

  /** Answers how many blocks it went through. */
  async forEachDeletedBlockGuidPage(
    vaultId: string,
    datastoreId: number,
    visitPage: (blockGuids: readonly string[]) => Promise<void>,
  ): Promise<number> {
    const { contextService, dbInfra } = this.#services;
    if (!contextService || !dbInfra) return 0;
    const context = await contextService.getActiveUserContext();
    let visited = 0;
    let lastId = 0;
    while (true) {
      const vault = resolveVaultDb(vaultId, context, dbInfra);
      const statement = vault.prepare<unknown[], { _id: number; source_uid: string }>(NEXT_PAGE);
      const parameters = [datastoreId, lastId, BLOCK_GUID_PAGE_ROWS];
      const rows = [...iterateRowsWithinBudget(statement, parameters, { maxRows: BLOCK_GUID_PAGE_ROWS })];
      const last = rows.at(-1);
      if (!last) return visited;
      await visitPage(rows.map(({ source_uid }) => source_uid));
      visited += rows.length;
      lastId = last._id;
      if (rows.length < BLOCK_GUID_PAGE_ROWS) return visited;
      await afterOtherWork();
    }
  }

  async cleanupVectorProviderEmbeddings(
    vaultId: string,
    guid: string | undefined,
    blockGuids: readonly string[],
  ): Promise<void> {
    const { vectorInfra } = this.#services;
    if (!vectorInfra) return;
    await deleteBlockVectors(vectorInfra, this.#removal(vaultId, guid), blockGuids, (collection, chunk) =>
      this.deleteLanceDbEmbeddingsViaWorker(vaultId, guid, collection, chunk),
    );
  }

  async deleteLanceDbEmbeddingsViaWorker(
    vaultId: string,
    guid: string | undefined,
    collection: string,
    blockGuids: readonly string[],
  ): Promise<number> {
    const removal = this.#removal(vaultId, guid);
    const services = this.#taskServices();
    const deleted = await deleteLanceDbBlockVectors(services, removal, collection, blockGuids, OBSTACLES);
    if (deleted > 0) await this.#recordVectorCompactionDeletions?.(vaultId, deleted);
    return deleted;
  }

  /** Takes the embeddings out of every search at once, and removes them a little later. */
  async cleanupSemanticDbEmbeddings(
    vaultId: string,
    guid: string | undefined,
    blockGuids: readonly string[],
  ): Promise<void> {
    const { dbInfra } = this.#services;
    if (!dbInfra) {
      this.#services.logger.warn(
        "[DatastoreService] Skipping semantic cleanup; database infrastructure unavailable",
        { guid, blockGuids: blockGuids.length },
      );
      return;
    }
    const cleanUp = new SemanticCleanUp(dbInfra.connectionManager, vaultId);
    const markedStale = await cleanUp.markStale(blockGuids);
    this.#services.logger.info("[DatastoreService] Marked embeddings as stale", {
      guid,
      markedStale,
      blockGuids: blockGuids.length,
    });
    const staleGuids = [...blockGuids];
    const removal = this.#removal(vaultId, guid);
    setTimeout(
      () => cleanUp.hardDelete(removal, staleGuids, "Deferred embedding cleanup failed"),
      HARD_DELETE_DELAY_MS,
    ).unref();
  }

  /** Removes all vectors of a datastore at once. Answers false where the collection can't tell them apart. */
  async tryPredicateDeleteDatastoreVectors(vaultId: string, guid: string): Promise<boolean> {
    const collection = this.#services.vectorInfra?.collectionManager.resolve(vaultId, "blocks");
    if (!collection) return false;
    const result = await this.runVectorMaintenanceTask(vaultId, collection, { deleteDatastoreId: guid });
    if (result?.datastorePredicateSupported !== true) {
      this.#services.logger.debug(
        "[DatastoreService] Predicate vector delete unavailable; falling back to blockId stream",
        { guid, collection },
      );
      return false;
    }
    const { deleted = 0 } = result;
    this.#services.logger.info("[DatastoreService] Predicate-deleted datastore vectors", {
      guid,
      collection,
      deleted,
    });
    await this.#recordVectorCompactionDeletions?.(vaultId, deleted);
    return true;
  }

  /** Gives nothing when the task could not be done. */
  async runVectorMaintenanceTask(
    vaultId: string,
    collection: string,
    task: CollectionTask,
  ): Promise<EmbedTaskResult | null> {
    const outcome = await runCollectionTask(this.#taskServices(), vaultId, collection, task);
    if ("result" in outcome) return outcome.result ?? null;
    const { obstacle, details } = outcome;
    if (obstacle === "rootPathUnknown") {
      this.#services.logger.warn(
        "[DatastoreService] Vector maintenance task skipped; could not resolve root path",
        { collection, ...details },
      );
    } else if (obstacle === "failed") {
      this.#services.logger.warn("[DatastoreService] Vector maintenance worker failed", {
        collection,
        ...details,
      });
    }
    return null;
  }

  /** The datastores that a vault's vectors belong to, or nothing where the vectors don't tell. */
  async enumerateVectorDatastoreIds(vaultId: string): Promise<readonly string[] | null> {
    const collection = this.#lanceDbCollection(vaultId);
    if (!collection) return null;
    const result = await this.runVectorMaintenanceTask(vaultId, collection, { listDatastoreIds: true });
    if (result?.datastoreEnumerationSupported === undefined) {
      throw new Error(`Vector datastoreId enumeration failed for vault ${vaultId}`);
    }
    return result.datastoreEnumerationSupported ? (result.datastoreIds ?? []) : null;
  }

  /** Answers how many vectors it removed. */
  async deleteDatastoreVectorsByPredicate(vaultId: string, guid: string): Promise<number> {
    const collection = this.#lanceDbCollection(vaultId);
    if (!collection) return 0;
    const result = await this.runVectorMaintenanceTask(vaultId, collection, { deleteDatastoreId: guid });
    if (result?.datastorePredicateSupported !== true) {
      throw new Error(`Vector predicate delete failed for datastore ${guid} (unsupported or worker error)`);
    }
    const { deleted = 0 } = result;
    await this.#recordVectorCompactionDeletions?.(vaultId, deleted);
    return deleted;
  }

  /** Gives nothing for a vault whose vectors lie in another kind of store, which needs no compaction. */
  async optimizeVectorCollection(
    vaultId: string,
    { cleanupOlderThanMs, deleteUnverified }: CollectionOptimization = {},
  ): Promise<CompactionStats | null> {
    const collection = this.#lanceDbCollection(vaultId);
    if (!collection) return null;
    const result = await this.runVectorMaintenanceTask(vaultId, collection, {
      optimizeCollection: true,
      ...(cleanupOlderThanMs !== undefined && { optimizeCleanupOlderThanMs: cleanupOlderThanMs }),
      ...(deleteUnverified !== undefined && { optimizeDeleteUnverified: deleteUnverified }),
    });
    // The task may have succeeded although the compaction did not.
    if (result?.optimizeOk !== true) {
      throw new Error(`Vector compaction failed for vault ${vaultId} (collection ${collection})`);
    }
    return result.optimizeStats ?? null;
  }

  #cleanUpPage(vaultId: string, guid: string | undefined, blockGuids: readonly string[]): Promise<void> {
    const provider = this.#services.vectorInfra?.provider.name ?? "sqlite-vec";
    return provider === "sqlite-vec"
      ? this.cleanupSemanticDbEmbeddings(vaultId, guid, blockGuids)
      : this.cleanupVectorProviderEmbeddings(vaultId, guid, blockGuids);
  }

  #lanceDbCollection(vaultId: string): string | undefined {
    const { vectorInfra } = this.#services;
    return vectorInfra?.provider.name === "lancedb"
      ? vectorInfra.collectionManager.resolve(vaultId, "blocks")
      : undefined;
  }

  #removal(vaultId: string, guid: string | undefined): BlockVectorRemoval {
    return { vaultId, guid, logger: this.#services.logger, speaker: "[DatastoreService]" };
  }

  #taskServices(): CollectionTaskServices {
    return {
      workerPool: this.#worker.resolveWorkerPool(),
      dbInfra: this.#services.dbInfra,
      getExecutionContext: () => this.#worker.getExecutionContext(),
    };
  }
}
