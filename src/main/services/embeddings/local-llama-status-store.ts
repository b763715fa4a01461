/** Knows how the local embedding model fared when it was last loaded. */
export interface LocalLlamaStatusStore {
  getSnapshot(): LocalLlamaStatus;
  clear(): void;
}

export interface LocalLlamaStatus {
  readonly loaded: boolean;
  readonly modelName: string | null;
  readonly lastError: string | null;
  readonly rssBytes: number | null;
  readonly loadedAt: number | Date | null;
}
