/*
 * Puts two vector stores behind one interface, so that a task can look up, write and delete
 * without knowing which it has. The LanceDB side holds no connection and passes its target to a
 * function for each call. The SQLite side connects in its constructor and keeps that connection
 * until `close`, so it must be closed after use.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { deleteEmbeddingsByGuids } from "../../vectors/clean-up-embeddings.ts";
import { shortContentHash } from "../../vectors/semantic/short-content-hash.ts";
import {
  lanceDeleteByBlockIds,
  lanceDeleteMissing,
  lanceFindEmbedded,
  lanceFindOutdated,
  lanceUpsertRecords,
} from "../../vectors/workers/lance-operations.ts";
import { readEmbeddedTexts } from "../../vectors/workers/read-embedded-texts.ts";
import type {
  EmbeddedText,
  SemanticTextRecord,
  SemanticVectorRecord,
  VectorWriteCounts,
} from "../../vectors/workers/semantic-vector-record.ts";
import type { VectorStoreTarget } from "../../vectors/workers/vector-store-target.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";
import { MissingBlocks } from "./missing-blocks.ts";

/**
 * Limits how many block ids `deleteMissing` holds and checks at a time.
 */
const PAGE_ROWS = 1000;

/** Where a task's vectors are kept. */
export interface VectorDestination {
  write(records: readonly SemanticVectorRecord[], modelKey?: string): Promise<VectorWriteCounts>;
  /** Those whose text has no vector of this model yet. */
  findOutdated(
    records: readonly SemanticTextRecord[],
    modelKey?: string,
  ): Promise<readonly SemanticTextRecord[]>;
  /** What this model has embedded under these `itemGuid`s. */
  findEmbedded(
    itemGuids: readonly string[],
    collectionKey: string,
    modelKey?: string,
  ): Promise<ReadonlyMap<string, EmbeddedText>>;
  /** Answers how many vectors of removed blocks went. */
  delete(blockIds: readonly string[]): Promise<number>;
  /** Removes the vectors of all blocks that the vault doesn't have any more. */
  deleteMissing(vaultDbPath: string): Promise<number>;
  close(): void;
}

export class LanceDestination implements VectorDestination {
  readonly #target: VectorStoreTarget;
  readonly #logger: NamedLogger;

  constructor(target: VectorStoreTarget, logger: NamedLogger) {
    this.#target = target;
    this.#logger = logger;
  }

  write(records: readonly SemanticVectorRecord[], modelKey?: string): Promise<VectorWriteCounts> {
    return lanceUpsertRecords({ ...this.#target, records, modelKey, logger: this.#logger });
  }

  findOutdated(records: readonly SemanticTextRecord[], modelKey?: string) {
    return lanceFindOutdated({ ...this.#target, records, modelKey, logger: this.#logger });
  }

  /**
   * The collection key is ignored, because the target already names the collection.
   */
  findEmbedded(itemGuids: readonly string[], _collectionKey: string, modelKey?: string) {
    return lanceFindEmbedded({ ...this.#target, itemGuids, modelKey, logger: this.#logger });
  }

  delete(blockIds: readonly string[]): Promise<number> {
    return lanceDeleteByBlockIds({ ...this.#target, blockIds, logger: this.#logger });
  }

  async deleteMissing(vaultDbPath: string): Promise<number> {
    const { datastoreId } = this.#target;
    // Without a datastore there is nothing to compare the blocks with, so nothing is removed.
    if (!datastoreId) return 0;
    using blocks = new MissingBlocks(vaultDbPath, datastoreId);
    const findMissing = (blockIds: readonly string[]) => blocks.find(blockIds);
    // The `await` is needed: with a bare `return`, `blocks` would be disposed of while the
    // deletion still calls `findMissing`.
    return await lanceDeleteMissing({ ...this.#target, datastoreId, findMissing, logger: this.#logger });
  }

  close(): void {
    // Each operation closes the store behind itself.
  }
}

export class SemanticDbDestination implements VectorDestination {
  readonly #client: WorkerSemanticDbClient;
  readonly #logger: NamedLogger;
  /**
   * Collections whose model this instance has already recorded, so that later batches skip the
   * update.
   */
  readonly #namedCollections = new Set<string>();

  constructor(dbPath: string, logger: NamedLogger) {
    this.#client = new WorkerSemanticDbClient(dbPath, logger);
    this.#logger = logger;
    this.#client.connect();
  }

  async write(records: readonly SemanticVectorRecord[], modelKey?: string): Promise<VectorWriteCounts> {
    const counts = this.#client.batchUpsert(records, modelKey);
    // At least one upserted row means that `records[0]` exists. Its key stands for the whole
    // batch, so a batch should hold records of one collection.
    if (modelKey && counts.upsertedCount > 0) this.#nameModel(records[0]!.collectionKey, modelKey);
    return counts;
  }

  /**
   * The `+` before `model_key` keeps SQLite from using an index on that column. Without a
   * `modelKey` the comparison is with NULL, which matches no row, so every record counts as
   * outdated.
   */
  async findOutdated(records: readonly SemanticTextRecord[], modelKey?: string) {
    // With the model's index, the database would go through all that the model has embedded.
    const stored = this.#client.connection.all<{ itemGuid: string; contentHash: string }>(
      `SELECT item_guid AS itemGuid, content_hash AS contentHash FROM semantic_items
        WHERE item_guid IN (SELECT value FROM json_each(?)) AND embedding_state = 'ready' AND +model_key = ?`,
      JSON.stringify(records.map(({ itemGuid }) => itemGuid)),
      modelKey ?? null,
    );
    const current = new Map(stored.map(({ itemGuid, contentHash }) => [itemGuid, contentHash]));
    // An item that isn't stored gives `undefined`, which differs from any hash, so new and edited
    // texts are both kept. The order of `records` stays.
    return records.filter(
      ({ itemGuid, contentText }) => current.get(itemGuid) !== shortContentHash(contentText),
    );
  }

  async findEmbedded(itemGuids: readonly string[], collectionKey: string, modelKey?: string) {
    return readEmbeddedTexts(this.#client.connection, itemGuids, collectionKey, modelKey);
  }

  async delete(blockIds: readonly string[]): Promise<number> {
    return deleteEmbeddingsByGuids(this.#client.connection, blockIds);
  }

  /** This store can't tell datastores apart. */
  async deleteMissing(vaultDbPath: string): Promise<number> {
    using blocks = new MissingBlocks(vaultDbPath);
    // Pages by the last id seen. An offset would go wrong here: if 300 ids of the first page were
    // deleted, the next page would skip 300 that nobody had checked. `DISTINCT` is there because
    // several items can belong to one block.
    const nextPage = (after: string) =>
      this.#client.connection
        .all<{ uid: string }>(
          `SELECT DISTINCT canonical_guid AS uid FROM semantic_items INDEXED BY idx_semantic_items_canonical
            WHERE canonical_table = 'blocks' AND canonical_guid > ? ORDER BY canonical_guid LIMIT ?`,
          after,
          PAGE_ROWS,
        )
        .map(({ uid }) => uid);
    let deleted = 0;
    // With 2500 ids the pages hold 1000, 1000 and 500, and an empty fourth ends the loop. The
    // cursor moves on even if nothing on a page was deleted.
    for (let page = nextPage(""); page.length > 0; page = nextPage(page.at(-1)!)) {
      deleted += deleteEmbeddingsByGuids(this.#client.connection, blocks.find(page));
    }
    return deleted;
  }

  close(): void {
    this.#client.close();
  }

  // A new collection names a placeholder, after which searches would ask another model.
  #nameModel(collectionKey: string, modelKey: string): void {
    if (this.#namedCollections.has(collectionKey)) return;
    try {
      this.#client.raw
        .prepare("UPDATE semantic_collections SET model_key = ?, updated_at = ? WHERE key = ?")
        .run(modelKey, Date.now(), collectionKey);
      // Noted only after the update ran, so a failure is tried again at the next write. The
      // vectors are written by then, which is why a failure is only logged.
      this.#namedCollections.add(collectionKey);
    } catch (error) {
      this.#logger.warn("Failed to update model_key in semantic_collections", { error: messageOf(error) });
    }
  }
}
