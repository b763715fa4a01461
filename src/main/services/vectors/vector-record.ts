export type VectorDistanceMetric = "cosine" | "euclidean" | "dotproduct";

export const DEFAULT_DISTANCE_METRIC: VectorDistanceMetric = "cosine";

/** One embedded text, as it is written to a collection. */
export interface VectorRecord {
  /** Unique in its datastore: writing it again replaces what was there. Other datastores may have the same one. */
  readonly id: string;
  /** As long as the collection's vectors are. */
  readonly embedding: readonly number[];
  /** The text that was embedded. */
  readonly document?: string;
  readonly metadata: {
    /** The block that the vector stands for. */
    readonly blockId: string;
    /** Without its prefix. */
    readonly vaultId: string;
    readonly datastoreId?: string;
  };
}

export interface VectorQueryParams {
  /** With or without its prefix. */
  readonly vaultId: string;
  readonly embedding: readonly number[];
  readonly nResults: number;
  /** Only texts under `blockId`, `vaultId` and `id` count. The semantic database ignores all of it. */
  readonly where?: Readonly<Record<string, unknown>>;
  /** Only vectors of these datastores count, where the collection tells to which they belong. */
  readonly datastoreIds?: readonly string[];
  readonly includeVector?: boolean;
}

export interface VectorQueryResult {
  readonly id: string;
  /** 1 for the most similar. */
  readonly score: number;
  readonly metadata: {
    readonly blockId: string;
    readonly vaultId: string;
    /** Of the block. Missing where the collection doesn't tell. */
    readonly datastoreId?: string;
  };
  readonly document?: string;
  readonly vector?: readonly number[];
}
