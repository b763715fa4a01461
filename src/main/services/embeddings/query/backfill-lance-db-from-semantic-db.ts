import Database from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { stripVaultPrefix, vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  findSemanticCollection,
  type SemanticCollection,
} from "../../vectors/semantic/semantic-collection.ts";
import { vec0TableName } from "../../vectors/semantic/vec0-table.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { VectorProviderBase } from "../../vectors/vector-provider-base.ts";
import type { VectorDistanceMetric, VectorRecord } from "../../vectors/vector-record.ts";
import { readStoredModelKey } from "./embedding-model-key.ts";

export const DEFAULT_COLLECTION_KEY = "blocks.text.768";

/** What this needs of the vector store. */
export type SearchedVectorStore = Pick<VectorInfrastructure, "assertAvailable" | "collectionManager"> & {
  readonly provider: Pick<VectorProviderBase, "name" | "ensureCollection" | "upsert">;
};

export interface BackfillOptions {
  readonly vaultId: string;
  readonly collectionKey?: string;
  /** Vectors that are copied at once. */
  readonly batchSize?: number;
  readonly connectionManager: Pick<ConnectionManager, "getConnection" | "getDatabasePath">;
  readonly vectorInfra: SearchedVectorStore;
  readonly semanticDbPath?: string;
  readonly openSemanticDb?: (path: string) => Database.Database;
}

export interface SemanticBackfillResult {
  readonly attempted: boolean;
  readonly collectionName?: string;
  readonly durationMs: number;
  /** Those whose stored vector can't be read. */
  readonly failedRecords: number;
  readonly modelKey?: string;
  readonly recordsBackfilled: number;
  readonly skippedReason?:
    | "provider-not-lancedb"
    | "source-open-failed"
    | "source-collection-missing"
    | "source-vector-table-missing"
    | "no-ready-rows";
}

interface SemanticRow {
  readonly id: number;
  readonly item_guid: string;
  readonly canonical_guid: string;
  readonly content_hash: string;
  readonly vector: string;
}

/** Few enough for one page to stay unnoticed on the main thread. */
const DEFAULT_BATCH_SIZE = 200;
const SCHEMA_VERSION = 2;

const LANCE_METRICS = new Map<string, VectorDistanceMetric>([
  ["l2", "euclidean"],
  ["euclidean", "euclidean"],
  ["ip", "dotproduct"],
  ["dot", "dotproduct"],
  ["dotproduct", "dotproduct"],
]);

const logger = OTelLoggerFactory.getLogger("kestrune.features.query-embedding");

/** Copies a vault's vectors into its LanceDB collection, so that it stays searchable after the store has changed. */
export async function backfillLanceDbFromSemanticDb(
  options: BackfillOptions,
): Promise<SemanticBackfillResult> {
  const startedAt = Date.now();
  const { vaultId, vectorInfra, connectionManager } = options;
  const skip = (skippedReason: SemanticBackfillResult["skippedReason"]): SemanticBackfillResult => ({
    attempted: false,
    durationMs: Date.now() - startedAt,
    failedRecords: 0,
    recordsBackfilled: 0,
    skippedReason,
  });
  if (vectorInfra.provider.name !== "lancedb") return skip("provider-not-lancedb");
  const semanticDbPath =
    options.semanticDbPath ?? connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic);
  let semanticDb: Database.Database;
  try {
    semanticDb = (options.openSemanticDb ?? openSemanticDb)(semanticDbPath);
  } catch (error) {
    logger.debug("Semantic DB backfill source unavailable", {
      vaultId,
      semanticDbPath,
      error: messageOf(error),
    });
    return skip("source-open-failed");
  }
  try {
    const source = new QueryConnection(semanticDb);
    const collection = findSemanticCollection(source, options.collectionKey ?? DEFAULT_COLLECTION_KEY);
    if (!collection) return skip("source-collection-missing");
    const table = vec0TableName(collection.modality, collection.embedding_dim);
    if (!source.get("SELECT 1 FROM sqlite_master WHERE name = ?", table)) {
      return skip("source-vector-table-missing");
    }
    const copy = new SemanticCopy(options, source, collection, table);
    await copy.run();
    const { collectionName, modelKey, failedRecords, recordsBackfilled } = copy;
    const counts = { recordsBackfilled, failedRecords, durationMs: Date.now() - startedAt };
    logger.info("Semantic DB backfill to LanceDB completed", { vaultId, collectionName, ...counts });
    const isEmpty = recordsBackfilled + failedRecords === 0;
    return {
      attempted: true,
      collectionName,
      modelKey,
      ...counts,
      ...(isEmpty && { skippedReason: "no-ready-rows" }),
    };
  } finally {
    semanticDb.close();
  }
}

class SemanticCopy {
  readonly collectionName: string;
  readonly modelKey: string;
  failedRecords = 0;
  recordsBackfilled = 0;
  readonly #options: BackfillOptions;
  readonly #collectionKey: string;
  readonly #collectionType: string;
  readonly #vaultId: string;
  readonly #source: QueryConnection;
  readonly #collection: SemanticCollection;
  readonly #table: string;

  constructor(
    options: BackfillOptions,
    source: QueryConnection,
    collection: SemanticCollection,
    table: string,
  ) {
    this.#options = options;
    this.#collectionKey = options.collectionKey ?? DEFAULT_COLLECTION_KEY;
    this.#collectionType = collectionTypeOf(this.#collectionKey);
    this.#vaultId = stripVaultPrefix(options.vaultId).toLowerCase();
    this.#source = source;
    this.#collection = collection;
    this.#table = table;
    this.collectionName = options.vectorInfra.collectionManager.resolve(this.#vaultId, this.#collectionType);
    this.modelKey = readStoredModelKey(collection.model_key);
  }

  async run(): Promise<void> {
    const { vectorInfra, batchSize = DEFAULT_BATCH_SIZE } = this.#options;
    vectorInfra.assertAvailable();
    let lastId = 0;
    while (true) {
      const rows = this.#readPage(lastId, batchSize);
      const records = this.#toRecords(rows);
      if (records.length > 0) {
        // Not before: an empty collection would pass for one that can be searched.
        if (this.recordsBackfilled === 0) await this.#ensureCollection();
        await vectorInfra.provider.upsert(this.collectionName, records);
        this.recordsBackfilled += records.length;
      }
      if (rows.length < batchSize) return;
      lastId = rows.at(-1)!.id;
    }
  }

  #readPage(lastId: number, batchSize: number): SemanticRow[] {
    return this.#source.all<SemanticRow>(
      `SELECT item.id, item.item_guid, item.canonical_guid, item.content_hash, vec_to_json(vec.embedding) AS vector
       FROM semantic_items AS item JOIN ${this.#table} AS vec ON vec.item_id = item.id
       WHERE item.id > ? AND item.collection_key = ? AND item.embedding_state = 'ready'
         AND item.canonical_table = 'blocks'
       ORDER BY item.id LIMIT ?`,
      lastId,
      this.#collectionKey,
      batchSize,
    );
  }

  /** Leaves out the texts of blocks that are gone: nobody would ever remove them. */
  #toRecords(rows: readonly SemanticRow[]): VectorRecord[] {
    const datastoreGuids = this.#findDatastores(rows);
    return rows.flatMap(({ item_guid, canonical_guid, content_hash, vector }) => {
      const datastoreGuid = datastoreGuids.get(canonical_guid);
      if (datastoreGuid === undefined) return [];
      const embedding = this.#parseVector(vector);
      if (!embedding) {
        this.failedRecords += 1;
        return [];
      }
      const metadata = { blockId: canonical_guid, vaultId: this.#vaultId, datastoreId: datastoreGuid };
      return [{ id: item_guid, embedding, metadata, document: content_hash }];
    });
  }

  #findDatastores(rows: readonly SemanticRow[]): Map<string, string> {
    const vault = this.#options.connectionManager.getConnection(
      vaultDatabaseNames(this.#options.vaultId).blocks,
    );
    const blocks = vault.all<{ source_uid: string; guid: string }>(
      `SELECT block.source_uid, datastore.guid FROM block JOIN datastore ON datastore._id = block.datastore
       WHERE block.source_uid IN (SELECT value FROM json_each(?))`,
      JSON.stringify(rows.map(({ canonical_guid }) => canonical_guid)),
    );
    return new Map(blocks.map(({ source_uid, guid }) => [source_uid, guid]));
  }

  #parseVector(json: string): number[] | undefined {
    try {
      const vector = JSON.parse(json);
      const isWhole = Array.isArray(vector) && vector.length === this.#collection.embedding_dim;
      return isWhole ? vector : undefined;
    } catch {
      return undefined;
    }
  }

  async #ensureCollection(): Promise<void> {
    const { embedding_dim: embeddingDimension, distance_metric: metric } = this.#collection;
    await this.#options.vectorInfra.provider.ensureCollection(this.collectionName, {
      metadata: {
        vaultId: this.#vaultId,
        collectionType: this.#collectionType,
        embeddingModel: this.modelKey,
        embeddingDimension,
        createdAt: Date.now(),
        schemaVersion: SCHEMA_VERSION,
      },
      configuration: { hnsw: { space: LANCE_METRICS.get(metric) ?? "cosine" } },
    });
  }
}

/** The first part of a key such as "blocks.text.768". */
export function collectionTypeOf(collectionKey: string): string {
  return collectionKey.split(".")[0]!;
}

export function openSemanticDb(path: string): Database.Database {
  const database = new Database(path, { readonly: true, fileMustExist: true });
  try {
    sqliteVec.load(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
