/** What a worker of the "embed" pool can be asked to do with a collection besides embedding texts. */
export type CollectionTask =
  | { readonly deleteGuids: readonly string[] }
  | { readonly deleteDatastoreId: string }
  | { readonly listDatastoreIds: true }
  | {
      readonly optimizeCollection: true;
      /** Milliseconds since the Unix epoch. */
      readonly optimizeCleanupOlderThanMs?: number;
      readonly optimizeDeleteUnverified?: boolean;
    };

export type EmbeddingTaskPayload = CollectionTask & {
  readonly records: readonly unknown[];
  readonly provider: string;
  readonly model: string;
  readonly dimensions: number;
  readonly vectorStore: {
    readonly provider: "lancedb";
    readonly rootPath: string;
    readonly collectionName: string;
    /** Without its prefix. */
    readonly vaultId: string;
  };
};

export interface EmbedTaskResult {
  readonly deleted?: number;
  /** False for older collections, whose vectors don't name their datastore. */
  readonly datastorePredicateSupported?: boolean;
  readonly datastoreEnumerationSupported?: boolean;
  readonly datastoreIds?: readonly string[];
  readonly optimizeOk?: boolean;
  readonly optimizeStats?: {
    readonly fragmentsRemoved: number;
    readonly fragmentsAdded: number;
    readonly oldVersionsRemoved: number;
    readonly bytesRemoved: number;
  };
}
