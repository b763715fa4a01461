import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { deleteEmbeddingsByGuids } from "../../vectors/clean-up-embeddings.ts";
import { lanceDeleteByBlockIds, lanceUpsertRecords } from "../../vectors/workers/lance-operations.ts";
import type {
  SemanticVectorRecord,
  VectorWriteCounts,
} from "../../vectors/workers/semantic-vector-record.ts";
import type { VectorStoreTarget } from "../../vectors/workers/vector-store-target.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";

/** Where a task's vectors are kept. */
export interface VectorDestination {
  write(records: readonly SemanticVectorRecord[], modelKey?: string): Promise<VectorWriteCounts>;
  /** Answers how many vectors of removed blocks went. */
  delete(blockIds: readonly string[]): Promise<number>;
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

  delete(blockIds: readonly string[]): Promise<number> {
    return lanceDeleteByBlockIds({ ...this.#target, blockIds, logger: this.#logger });
  }

  close(): void {
    // Each operation closes the store behind itself.
  }
}

export class SemanticDbDestination implements VectorDestination {
  readonly #client: WorkerSemanticDbClient;
  readonly #logger: NamedLogger;
  readonly #namedCollections = new Set<string>();

  constructor(dbPath: string, logger: NamedLogger) {
    this.#client = new WorkerSemanticDbClient(dbPath, logger);
    this.#logger = logger;
    this.#client.connect();
  }

  async write(records: readonly SemanticVectorRecord[], modelKey?: string): Promise<VectorWriteCounts> {
    const counts = this.#client.batchUpsert(records, modelKey);
    if (modelKey && counts.upsertedCount > 0) this.#nameModel(records[0]!.collectionKey, modelKey);
    return counts;
  }

  async delete(blockIds: readonly string[]): Promise<number> {
    return deleteEmbeddingsByGuids(this.#client.connection, blockIds);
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
      this.#namedCollections.add(collectionKey);
    } catch (error) {
      this.#logger.warn("Failed to update model_key in semantic_collections", { error: messageOf(error) });
    }
  }
}
