/** Where an embedding task writes its vectors. */
export interface VectorStoreTarget {
  /** "sqlite-vec" when absent. */
  readonly provider?: "lancedb" | "sqlite-vec";
  /** The vault's LanceDB folder. */
  readonly rootPath: string;
  readonly collectionName: string;
  /** In lower case, without its prefix. */
  readonly vaultId: string;
  /** Stored with each vector, so that a datastore's vectors can be found when it is deleted. */
  readonly datastoreId?: string;
}
