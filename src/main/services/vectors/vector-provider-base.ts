import { chunksOf } from "../../libs/chunks-of.ts";
import type {
  HealthStatus,
  VectorCollectionInfo,
  VectorCollectionOptions,
  VectorOptimizeOptions,
  VectorOptimizeStats,
} from "./vector-collection.ts";
import { VectorNotImplementedError } from "./vector-errors.ts";
import type { VectorQueryParams, VectorQueryResult, VectorRecord } from "./vector-record.ts";

/** A store of vectors in named collections. What a store can't do it answers with null. */
export abstract class VectorProviderBase {
  abstract readonly name: "lancedb" | "sqlite-vec";
  abstract readonly providerType: string;

  abstract connect(options?: Readonly<Record<string, unknown>>): Promise<void>;
  abstract disconnect(): Promise<void>;
  abstract ensureCollection(name: string, options?: VectorCollectionOptions): Promise<void>;
  abstract listCollections(): Promise<VectorCollectionInfo[]>;
  abstract deleteCollection(name: string): Promise<void>;

  protected abstract doHealthCheck(): Promise<{ readonly ok: boolean; readonly latencyMs: number }>;
  protected abstract doUpsert(name: string, records: readonly VectorRecord[]): Promise<void>;
  protected abstract doDelete(name: string, ids: readonly string[]): Promise<void>;
  protected abstract doQuery(name: string, params: VectorQueryParams): Promise<VectorQueryResult[]>;

  /** Never fails. */
  async healthCheck(): Promise<HealthStatus> {
    const timestamp = Date.now();
    try {
      const { ok, latencyMs } = await this.doHealthCheck();
      return { healthy: ok, latencyMs, timestamp };
    } catch {
      const details = { error: "Health check threw an exception" };
      return { healthy: false, latencyMs: 0, timestamp, details };
    }
  }

  async getCollection(name: string): Promise<VectorCollectionInfo | null> {
    const collections = await this.listCollections();
    return collections.find((collection) => collection.name === name) ?? null;
  }

  get maxBatchSize(): number {
    return 100;
  }

  /** Batches before a failing one stay written. */
  async upsert(name: string, records: readonly VectorRecord[]): Promise<void> {
    for (const batch of chunksOf(records, this.maxBatchSize)) await this.doUpsert(name, batch);
  }

  async delete(name: string, ids: readonly string[]): Promise<void> {
    if (ids.length > 0) await this.doDelete(name, ids);
  }

  /**
   * Answers how many vectors it removed: those of one datastore, where there is one given and the collection can tell them
   * apart.
   */
  async deleteByBlockIds(
    _name: string,
    blockIds: readonly string[],
    _datastoreGuid?: string,
  ): Promise<number> {
    if (blockIds.length === 0) return 0;
    throw new VectorNotImplementedError(`${this.name}.deleteByBlockIds`);
  }

  /** Answers how many vectors it removed, or null where vectors don't name their datastore. */
  async deleteByDatastoreId(_name: string, _datastoreId: string): Promise<number | null> {
    return null;
  }

  async listDatastoreIds(_name: string): Promise<string[] | null> {
    return null;
  }

  async optimize(_name: string, _options?: VectorOptimizeOptions): Promise<VectorOptimizeStats | null> {
    return null;
  }

  query(name: string, params: VectorQueryParams): Promise<VectorQueryResult[]> {
    return this.doQuery(name, params);
  }

  /** Makes the scores of all stores comparable: 1 is the most similar. */
  normalizeScore(raw: number, metric: string, isDistance: boolean): number {
    if (!isDistance) return Math.min(1, Math.max(0, raw));
    switch (metric) {
      case "cosine":
        return 1 - raw / 2;
      case "euclidean":
        return 1 / (1 + raw);
      case "dotproduct":
        return 1 / (1 + Math.exp(-raw));
      default:
        return raw;
    }
  }
}
