import type { VectorDistanceMetric } from "./vector-record.ts";

/** What a collection records about itself. */
export interface VectorCollectionMetadata {
  readonly vaultId: string;
  readonly collectionType: string;
  /** The model's key "provider:model", or "unknown". */
  readonly embeddingModel: string;
  readonly embeddingDimension: number;
  /** Milliseconds since the Unix epoch. */
  readonly createdAt: number;
  readonly schemaVersion: number;
}

export interface VectorCollectionInfo {
  readonly name: string;
  /** Of its vectors. */
  readonly count: number;
  readonly metadata: VectorCollectionMetadata;
}

export interface VectorCollectionOptions {
  readonly metadata?: Partial<VectorCollectionMetadata>;
  readonly configuration?: { readonly hnsw?: { readonly space?: VectorDistanceMetric } };
}

export interface VectorOptimizeOptions {
  /** Milliseconds since the Unix epoch: older versions of the collection are given up. */
  readonly cleanupOlderThanMs?: number | undefined;
  readonly deleteUnverified?: boolean | undefined;
}

export interface VectorOptimizeStats {
  readonly fragmentsRemoved: number;
  readonly fragmentsAdded: number;
  readonly oldVersionsRemoved: number;
  readonly bytesRemoved: number;
}

export interface HealthStatus {
  readonly healthy: boolean;
  readonly latencyMs: number;
  /** When the check began, in milliseconds since the Unix epoch. */
  readonly timestamp: number;
  readonly details?: Readonly<Record<string, unknown>>;
}
