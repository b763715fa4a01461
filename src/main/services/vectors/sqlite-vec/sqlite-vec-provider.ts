/*
 * Stores a vault's embeddings in its semantic database and answers nearest-neighbour queries over
 * them. A collection name yields the vault id, which picks the connection; the collection's row in
 * semantic_collections then gives the modality and dimension from which the vector table's name is
 * derived. Collections equal in both share one table, and semantic_items tells which item belongs
 * to which collection. A collection must be registered, by ensureCollection or under a key of the
 * matching type, before records are written, queried or deleted. Callers use upsert, delete and
 * query of the base class, which hand over to the do methods here.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ensureSemanticSchema } from "../../../database/schemas/semantic/create-semantic-schema.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { extractVaultId, isCollectionType, parseCollectionName } from "../collection-manager.ts";
import { findSemanticCollection, type SemanticCollection } from "../semantic/semantic-collection.ts";
import { shortContentHash } from "../semantic/short-content-hash.ts";
import { createVec0Table, deleteVec0Row, vec0TableName } from "../semantic/vec0-table.ts";
import { fillVector, writeSemanticItem } from "../semantic/write-semantic-item.ts";
import type { VectorCollectionInfo, VectorCollectionOptions } from "../vector-collection.ts";
import { VectorAPIError, VectorNotImplementedError } from "../vector-errors.ts";
import { VectorProviderBase } from "../vector-provider-base.ts";
import {
  DEFAULT_DISTANCE_METRIC,
  type VectorQueryParams,
  type VectorQueryResult,
  type VectorRecord,
} from "../vector-record.ts";

/**
 * What #open works out from a collection name, so that the operations on existing collections
 * agree on connection and table.
 */
interface OpenCollection {
  readonly vaultId: string;
  readonly connection: QueryConnection;
  readonly info: SemanticCollection;
  /** Of its vectors. Others may share it. */
  readonly table: string;
}

/**
 * One row of the join in doQuery: the distance comes from the vector table, the rest from
 * semantic_items.
 */
interface Hit {
  readonly item_guid: string;
  readonly canonical_guid: string;
  readonly content_text: string | null;
  readonly distance: number;
}

/** Those that the extension knows, by what collections call them. */
const VEC0_METRICS = new Map([
  ["cosine", "cosine"],
  ["euclidean", "l2"],
  ["l2", "l2"],
]);

/** Keeps a vault's vectors in its semantic database, which workers write under names of their own. */
export class SqliteVecProvider extends VectorProviderBase {
  readonly name = "sqlite-vec";
  readonly providerType = "local";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.api.vector.sqlite-vec-provider");
  readonly #connectionManager: ConnectionManager;

  constructor(connectionManager: ConnectionManager) {
    super();
    this.#connectionManager = connectionManager;
  }

  /**
   * The base class cuts an upsert into batches of this size, and doUpsert gives each its own
   * transaction. 1200 records thus make three transactions, of 500, 500 and 200.
   */
  override get maxBatchSize(): number {
    return 500;
  }

  // Connections belong to the connection manager.
  async connect(): Promise<void> {}

  async disconnect(): Promise<void> {}

  /** An existing collection stays as it is. */
  async ensureCollection(name: string, options: VectorCollectionOptions = {}): Promise<void> {
    // Without options the collection gets 768 dimensions, the cosine metric, the modality "text"
    // and the model key "default".
    const { metadata = {}, configuration } = options;
    const connection = this.getOrCreateSemanticDb(this.parseVaultId(name));
    const dimension = metadata.embeddingDimension ?? 768;
    const metric: string = configuration?.hnsw?.space ?? DEFAULT_DISTANCE_METRIC;
    const modality = modalityOf(metadata.collectionType);
    const table = vec0TableName(modality, dimension);
    const vec0Metric = VEC0_METRICS.get(metric);
    // Checked before the transaction, so an unsupported metric such as "dotproduct" leaves neither
    // a registration nor a vector table behind.
    if (!vec0Metric) throw new Error(`Invalid distance metric: ${metric}`);
    const now = Date.now();
    // Registration and vector table are made together, because #open derives the table's name from
    // the registration and expects the table to exist.
    connection.transaction(() => {
      connection.run(
        `INSERT OR IGNORE INTO semantic_collections (
           key, modality, representation, model_key, embedding_dim, distance_metric, schema_version, created_at, updated_at
         )
         VALUES (?, ?, 'raw', ?, ?, ?, 1, ?, ?)`,
        name,
        modality,
        metadata.embeddingModel ?? "default",
        dimension,
        metric,
        now,
        now,
      );
      createVec0Table(connection, table, dimension, vec0Metric);
    });
    this.#logger.info("Collection ensured", { collection: name, dimension, metric, vec0Metric, modality });
  }

  async listCollections(): Promise<VectorCollectionInfo[]> {
    throw new VectorNotImplementedError("SqliteVecProvider.listCollections");
  }

  async deleteCollection(name: string): Promise<void> {
    const { connection, info, table } = this.#open(name);
    // Finds the item ids through semantic_items, so both statements that use it must run before
    // the items themselves are deleted.
    const items = "SELECT id FROM semantic_items WHERE collection_key = ?";
    connection.transaction(() => {
      connection.run(`DELETE FROM ${table} WHERE item_id IN (${items})`, name);
      connection.run(`DELETE FROM semantic_item_kv WHERE item_id IN (${items})`, name);
      connection.run("DELETE FROM semantic_items WHERE collection_key = ?", name);
      connection.run("DELETE FROM semantic_collections WHERE key = ?", name);
      // Runs after the collection's own row is gone, so a hit means that another collection still
      // uses the table. With two text collections of 768 dimensions, deleting the first keeps the
      // table and deleting the second drops it.
      const sharer = connection.get(
        "SELECT 1 FROM semantic_collections WHERE modality = ? AND embedding_dim = ?",
        info.modality,
        info.embedding_dim,
      );
      if (!sharer) connection.run(`DROP TABLE ${table}`);
    });
  }

  /**
   * The schema is ensured at each call, so operations that come through here can rely on its
   * tables even in a new database.
   */
  getOrCreateSemanticDb(vaultId: string): QueryConnection {
    const connection = this.#connectionManager.getConnection(vaultDatabaseNames(vaultId).semantic);
    if (ensureSemanticSchema(connection)) this.#logger.info("Semantic schema created", { vaultId });
    return connection;
  }

  /** Finds what workers write for a vault's blocks, too. */
  getCollectionInfo(connection: QueryConnection, name: string): SemanticCollection {
    // An exact key wins. Only without one does the search go on by type.
    const registered = findSemanticCollection(connection, name);
    if (registered) return registered;
    const type = parseCollectionName(name)?.type;
    // A name of type "blocks" looks for keys that begin with "blocks.", whatever follows the dot.
    // The order by key keeps the choice the same from call to call when several match.
    const keys = type
      ? connection.all<{ key: string }>(
          "SELECT key FROM semantic_collections WHERE key GLOB ? ORDER BY key",
          `${type}.*`,
        )
      : [];
    if (keys.length > 1) {
      this.#logger.warn("Multiple collections match type, using first", {
        type,
        matches: keys.length,
        requested: name,
      });
    }
    const found = keys[0] && findSemanticCollection(connection, keys[0].key);
    if (!found) throw new VectorAPIError(`Collection not found: ${name}`, "COLLECTION_NOT_FOUND");
    return found;
  }

  /**
   * Fails with INVALID_COLLECTION before a connection is asked for, so a malformed name opens no
   * database.
   */
  parseVaultId(name: string): string {
    const vaultId = extractVaultId(name);
    if (!vaultId) throw new VectorAPIError(`Cannot extract vault ID from: ${name}`, "INVALID_COLLECTION");
    return vaultId;
  }

  protected async doHealthCheck(): Promise<{ ok: boolean; latencyMs: number }> {
    return { ok: Boolean(this.#connectionManager), latencyMs: 0 };
  }

  protected async doUpsert(name: string, records: readonly VectorRecord[]): Promise<void> {
    const { connection, info, table } = this.#open(name);
    // One buffer serves the whole batch and is filled anew for each record, so a record has to be
    // written before the next one is read into it. Its length comes from the registration, not
    // from the records.
    const vector = new Float32Array(info.embedding_dim);
    const now = Date.now();
    // One transaction for the batch, and one timestamp for all its items.
    connection.transaction(() => {
      for (const { id, embedding, document, metadata } of records) {
        fillVector(vector, embedding);
        // A record without a document stores null as its text, and the hash is taken of that same
        // null.
        const item = {
          item_guid: id,
          canonical_guid: metadata.blockId,
          canonical_table: "blocks",
          collection_key: name,
          representation: "raw",
          content_text: document ?? null,
          content_hash: shortContentHash(document ?? null),
          model_key: info.model_key,
        };
        writeSemanticItem(connection, item, { table, vector, now, keepsRepresentation: true });
      }
    });
    this.#logger.debug("Upsert complete", { collection: name, count: records.length });
  }

  protected async doDelete(name: string, ids: readonly string[]): Promise<void> {
    const { connection, table } = this.#open(name);
    connection.transaction(() => {
      for (const guid of ids) {
        const item = connection.get<{ id: number }>(
          "SELECT id FROM semantic_items WHERE item_guid = ?",
          guid,
        );
        // An id without an item is passed over, so it doesn't stop the deletion of the others.
        if (!item) continue;
        // The vector and the key-value rows are found by the item's numeric id, which is looked up
        // first and would be lost if the item went before them.
        deleteVec0Row(connection, table, item.id);
        connection.run("DELETE FROM semantic_item_kv WHERE item_id = ?", item.id);
        connection.run("DELETE FROM semantic_items WHERE id = ?", item.id);
      }
    });
  }

  protected async doQuery(
    name: string,
    { embedding, nResults }: VectorQueryParams,
  ): Promise<VectorQueryResult[]> {
    const { vaultId, connection, info, table } = this.#open(name);
    // The inner query picks the nResults nearest vectors first; the join and the test for 'ready'
    // come afterwards. With nResults 10 and two of those items not ready, eight hits come back.
    const hits = connection.all<Hit>(
      `SELECT item.item_guid, item.canonical_guid, item.content_text, nearest.distance
       FROM (SELECT item_id, distance FROM ${table} WHERE embedding MATCH ? AND k = ?) AS nearest
       JOIN semantic_items AS item ON item.id = nearest.item_id
       WHERE item.embedding_state = 'ready'
       ORDER BY nearest.distance`,
      Buffer.from(Float32Array.from(embedding).buffer),
      nResults,
    );
    this.#logger.debug("Query complete", { collection: name, results: hits.length, nResults });
    return hits.map(({ item_guid, canonical_guid, content_text, distance }) => ({
      id: item_guid,
      score: this.normalizeScore(distance, info.distance_metric, true),
      metadata: { blockId: canonical_guid, vaultId },
      ...(content_text !== null && { document: content_text }),
    }));
  }

  /**
   * Throws when the name holds no vault id or no collection is found. ensureCollection does
   * without it, because its collection may not exist yet.
   */
  #open(name: string): OpenCollection {
    const vaultId = this.parseVaultId(name);
    const connection = this.getOrCreateSemanticDb(vaultId);
    const info = this.getCollectionInfo(connection, name);
    return { vaultId, connection, info, table: vec0TableName(info.modality, info.embedding_dim) };
  }
}

/** What vaults keep collections of are texts. */
function modalityOf(collectionType = "text"): string {
  // Any other type is kept as its own modality and so gets vector tables apart from those of
  // texts.
  return isCollectionType(collectionType) ? "text" : collectionType;
}
