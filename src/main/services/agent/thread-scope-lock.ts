/** What a conversation may read, once that has been narrowed. Null stands for no restriction. */
export interface ThreadScopeLock {
  /** Row keys, written as decimal strings. */
  readonly datastoreIds: readonly string[] | null;
  readonly datasourceIds: readonly string[] | null;
}

/** The part of the engine that knows what is kept with a conversation. */
export interface ThreadMetadataSource {
  getThreadMetadata(threadId: string): Promise<{ readonly scopeLock?: ThreadScopeLock } | null>;
}
