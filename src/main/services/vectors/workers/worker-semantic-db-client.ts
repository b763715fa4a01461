import Database from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { ensureSemanticSchema } from "../../../database/schemas/semantic/create-semantic-schema.ts";
import { findSemanticCollection, type SemanticCollection } from "../semantic/semantic-collection.ts";
import type { SemanticVectorRecord, VectorWriteCounts } from "./semantic-vector-record.ts";
import { writeRecordGroup } from "./write-record-group.ts";

const CACHE_KIB = 64_000;

/** Writes vectors into a vault's semantic database, on a connection of its own thread. */
export class WorkerSemanticDbClient {
  readonly #dbPath: string;
  readonly #logger: NamedLogger | undefined;
  #connection: QueryConnection | undefined;

  constructor(dbPath: string, logger?: NamedLogger) {
    this.#dbPath = dbPath;
    this.#logger = logger;
  }

  get connection(): QueryConnection {
    if (!this.#connection) throw new Error("Client not connected. Call connect() first.");
    return this.#connection;
  }

  get raw(): Database.Database {
    return this.connection.raw;
  }

  connect(): void {
    if (this.#connection) throw new Error("Client already connected");
    const raw = new Database(this.#dbPath);
    try {
      setUpConnection(raw);
      raw.pragma(`cache_size = -${CACHE_KIB}`);
      sqliteVec.load(raw);
      this.#connection = new QueryConnection(raw);
      const { vecVersion } = this.#connection.get<{ vecVersion: string }>(
        "SELECT vec_version() AS vecVersion",
      )!;
      this.#logger?.info("Semantic DB connected", { dbPath: this.#dbPath, vecVersion });
      this.ensureSchema();
    } catch (error) {
      this.#connection = undefined;
      raw.close();
      throw error;
    }
  }

  close(): void {
    this.#connection?.raw.close();
    this.#connection = undefined;
  }

  ensureSchema(): void {
    if (ensureSemanticSchema(this.connection)) this.#logger?.debug("Semantic schema initialized");
  }

  getCollectionInfo(collectionKey: string): SemanticCollection | undefined {
    return this.#connection && findSemanticCollection(this.#connection, collectionKey);
  }

  /**
   * Refuses vectors of another model than the collection's own. Each collection's records are written in one
   * transaction, in which a record that fails leaves its earlier text and vector as they were.
   */
  batchUpsert(records: readonly SemanticVectorRecord[], modelKey?: string): VectorWriteCounts {
    const connection = this.#connection;
    if (!connection) throw new Error("Client not connected");
    const counts = { upsertedCount: 0, failedCount: 0 };
    if (records.length === 0) return counts;
    for (const [key, group] of Map.groupBy(records, ({ collectionKey }) => collectionKey)) {
      const { upsertedCount, failedCount } = writeRecordGroup(connection, key, group, modelKey, this.#logger);
      counts.upsertedCount += upsertedCount;
      counts.failedCount += failedCount;
    }
    this.#logger?.info("Batch upsert complete", counts);
    return counts;
  }
}
