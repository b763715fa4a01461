import { setImmediate as afterOtherWork } from "node:timers/promises";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerExecutionContext } from "../../../core/workers/worker-payload.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { iterateRowsWithinBudget } from "../../../libs/iterate-rows-within-budget.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { CollectionTask, EmbedTaskResult } from "../../embeddings/embed-task.ts";
import type { FlagCache } from "../../settings/flag-cache.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import { type CollectionTaskOutcome, runCollectionTask } from "./run-collection-task.ts";
import { HARD_DELETE_DELAY_MS, SemanticCleanUp } from "./semantic-clean-up.ts";

/** Few enough for one page's work to stay unnoticed on the main thread. */
export const BLOCK_GUID_PAGE_ROWS = 500;
export const VECTOR_DELETE_CHUNK_GUIDS = 500;

/** What the clean-up works with. Each is read when it is needed, since some services start later. */
export interface DatastoreVectorServices {
  readonly logger: NamedLogger;
  readonly flags: Pick<FlagCache, "isEnabled">;
  readonly vectorInfra?: VectorInfrastructure | undefined;
  readonly dbInfra?: DatabaseInfrastructure | undefined;
  resolveWorkerPool(): WorkerPoolSubsystem | undefined;
  /** The acting user's context, or nothing when no user is active. */
  getActiveUserContext(): Promise<ExecutionContext | null | undefined>;
  getExecutionContext(): WorkerExecutionContext | Promise<WorkerExecutionContext>;
  /** Counts the vectors whose space a later compaction gives back. */
  recordVectorCompactionDeletions?(vaultId: string, deletedCount: number): Promise<void>;
}

const NEXT_PAGE =
  "SELECT _id, source_uid FROM block WHERE datastore = ? AND _id > ? ORDER BY _id ASC LIMIT ?";

const OBSTACLES = {
  workerPoolMissing: "[DatastoreService] Skipping LanceDB vector cleanup; worker pool unavailable",
  databaseMissing: "[DatastoreService] Skipping LanceDB vector cleanup; database infrastructure unavailable",
  rootPathUnknown: "[DatastoreService] Skipping LanceDB vector cleanup; could not resolve root path",
  failed: "[DatastoreService] LanceDB vector cleanup worker failed",
};

/** Removes the vectors of deleted datastores from wherever the vault keeps them. */
export class DatastoreVectors {
  readonly #services: DatastoreVectorServices;

  constructor(services: DatastoreVectorServices) {
    this.#services = services;
  }

  get #logger(): NamedLogger {
    return this.#services.logger;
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
      if (!this.#services.flags.isEnabled("embedding-enabled")) {
        this.#logger.debug("[DatastoreService] Skipping vector cleanup; embeddings disabled", {
          guid,
          blockCount,
        });
        return;
      }
      const provider = this.#services.vectorInfra?.provider.name ?? "sqlite-vec";
      if (provider === "lancedb" && (await this.tryPredicateDeleteDatastoreVectors(vaultId, guid))) {
        this.#logger.debug("[DatastoreService] Vector cleanup via datastoreId predicate", { guid });
        return;
      }
      const visited = await this.forEachDeletedBlockGuidPage(vaultId, datastoreId, (blockGuids) =>
        provider === "sqlite-vec"
          ? this.cleanupSemanticDbEmbeddings(vaultId, guid, blockGuids)
          : this.cleanupVectorProviderEmbeddings(vaultId, guid, blockGuids),
      );
      this.#logger.debug("[DatastoreService] Vector cleanup completed", { guid, visited });
    } catch (error) {
      this.#logger.error(
        "[DatastoreService] Failed to clean up embeddings — vectors may be orphaned until M3 reconciliation",
        { guid, error },
      );
    }
  }

  /** Answers how many blocks it went through. */
  async forEachDeletedBlockGuidPage(
    vaultId: string,
    datastoreId: number,
    visitPage: (blockGuids: readonly string[]) => Promise<void>,
  ): Promise<number> {
    const { dbInfra } = this.#services;
    const context = dbInfra && (await this.#services.getActiveUserContext());
    if (!context) return 0;
    const database = new DatabaseAPI(context, dbInfra);
    let visited = 0;
    let lastId = 0;
    while (true) {
      const statement = database
        .vaultRaw(vaultId)
        .prepare<unknown[], { _id: number; source_uid: string }>(NEXT_PAGE);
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
    guid: string,
    blockGuids: readonly string[],
  ): Promise<void> {
    const { vectorInfra } = this.#services;
    if (!vectorInfra) return;
    vectorInfra.assertAvailable();
    const collection = vectorInfra.collectionManager.resolve(vaultId, "blocks");
    const chunks = chunksOf(blockGuids, VECTOR_DELETE_CHUNK_GUIDS);
    const { provider } = vectorInfra;
    if (provider.name === "lancedb") {
      for (const chunk of chunks) {
        await this.deleteLanceDbEmbeddingsViaWorker(vaultId, guid, collection, chunk);
      }
      return;
    }
    const details = { provider: provider.name, guid, collection, requested: blockGuids.length };
    if (!(await provider.getCollection(collection))) {
      this.#logger.debug("[DatastoreService] Skipping vector cleanup; collection not found", details);
      return;
    }
    let deleted = 0;
    for (const chunk of chunks) deleted += await provider.deleteByBlockIds(collection, chunk);
    this.#logger.info("[DatastoreService] Deleted vector embeddings", { ...details, deleted });
  }

  async deleteLanceDbEmbeddingsViaWorker(
    vaultId: string,
    guid: string,
    collection: string,
    blockGuids: readonly string[],
  ): Promise<void> {
    const outcome = await this.#runTask(vaultId, collection, { deleteGuids: blockGuids });
    const details = { guid, collection, requested: blockGuids.length };
    if ("obstacle" in outcome) {
      this.#logger.warn(OBSTACLES[outcome.obstacle], { ...details, ...outcome.details });
      return;
    }
    const deleted = outcome.result?.deleted ?? 0;
    this.#logger.info("[DatastoreService] Deleted vector embeddings", {
      provider: "lancedb",
      ...details,
      deleted,
    });
    await this.#recordDeletions(vaultId, deleted);
  }

  /** Takes the embeddings out of every search at once, and removes them a little later. */
  async cleanupSemanticDbEmbeddings(
    vaultId: string,
    guid: string,
    blockGuids: readonly string[],
  ): Promise<void> {
    const { dbInfra } = this.#services;
    if (!dbInfra) {
      this.#logger.warn("[DatastoreService] Skipping semantic cleanup; database infrastructure unavailable", {
        guid,
        blockGuids: blockGuids.length,
      });
      return;
    }
    const cleanUp = new SemanticCleanUp(dbInfra.connectionManager, vaultId);
    const markedStale = cleanUp.markStale(blockGuids);
    this.#logger.info("[DatastoreService] Marked embeddings as stale", {
      guid,
      markedStale,
      blockGuids: blockGuids.length,
    });
    const staleGuids = [...blockGuids];
    const hardDelete = () => {
      try {
        const deleted = cleanUp.hardDelete(staleGuids);
        this.#logger.info("[DatastoreService] Hard-deleted stale embeddings", { guid, deleted });
      } catch (error) {
        this.#logger.warn("[DatastoreService] Deferred embedding cleanup failed", { guid, error });
      }
    };
    setTimeout(hardDelete, HARD_DELETE_DELAY_MS).unref();
  }

  /** Removes all vectors of a datastore at once. Answers false where the collection can't tell them apart. */
  async tryPredicateDeleteDatastoreVectors(vaultId: string, guid: string): Promise<boolean> {
    const collection = this.#services.vectorInfra?.collectionManager.resolve(vaultId, "blocks");
    if (!collection) return false;
    const result = await this.runVectorMaintenanceTask(vaultId, collection, { deleteDatastoreId: guid });
    if (result?.datastorePredicateSupported !== true) {
      this.#logger.debug(
        "[DatastoreService] Predicate vector delete unavailable; falling back to blockId stream",
        { guid, collection },
      );
      return false;
    }
    const { deleted = 0 } = result;
    this.#logger.info("[DatastoreService] Predicate-deleted datastore vectors", {
      guid,
      collection,
      deleted,
    });
    await this.#recordDeletions(vaultId, deleted);
    return true;
  }

  /** Gives nothing when the task could not be done. */
  async runVectorMaintenanceTask(
    vaultId: string,
    collection: string,
    task: CollectionTask,
  ): Promise<EmbedTaskResult | null> {
    const outcome = await this.#runTask(vaultId, collection, task);
    if ("result" in outcome) return outcome.result ?? null;
    const { obstacle, details } = outcome;
    if (obstacle === "rootPathUnknown") {
      this.#logger.warn("[DatastoreService] Vector maintenance task skipped; could not resolve root path", {
        collection,
        ...details,
      });
    } else if (obstacle === "failed") {
      this.#logger.warn("[DatastoreService] Vector maintenance worker failed", { collection, ...details });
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
    await this.#recordDeletions(vaultId, deleted);
    return deleted;
  }

  #lanceDbCollection(vaultId: string): string | undefined {
    const { vectorInfra } = this.#services;
    return vectorInfra?.provider.name === "lancedb"
      ? vectorInfra.collectionManager.resolve(vaultId, "blocks")
      : undefined;
  }

  #runTask(vaultId: string, collection: string, task: CollectionTask): Promise<CollectionTaskOutcome> {
    const services = this.#services;
    return runCollectionTask(
      {
        workerPool: services.resolveWorkerPool(),
        dbInfra: services.dbInfra,
        getExecutionContext: () => services.getExecutionContext(),
      },
      vaultId,
      collection,
      task,
    );
  }

  // The vectors are gone already: a count that is lost only lets a compaction come later.
  async #recordDeletions(vaultId: string, deleted: number): Promise<void> {
    try {
      await this.#services.recordVectorCompactionDeletions?.(vaultId, deleted);
    } catch (error) {
      this.#logger.warn("[DatastoreService] Could not count deleted vectors for compaction", {
        vaultId,
        deleted,
        error: messageOf(error),
      });
    }
  }
}
