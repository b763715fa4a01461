export interface RetrievalRequest {
  readonly vaultId: string;
  readonly limit?: number | undefined;
  /** ISO-8601 texts. */
  readonly timeRange?: { readonly after?: string; readonly before?: string } | undefined;
}

/** A text of a vault that may help with a question. */
export interface RetrievalResult {
  readonly source: "retrieval";
  readonly content: string;
  /** The higher, the better. */
  readonly score: number;
  readonly metadata: { readonly timestamp?: string };
}

/** Finds what a vault holds about a question. */
export interface IMemoryRetrieval {
  semanticSearch(query: string, request: RetrievalRequest): Promise<readonly RetrievalResult[]>;
  keywordSearch(query: string, request: RetrievalRequest): Promise<readonly RetrievalResult[]>;
  getRecent(request: RetrievalRequest): Promise<readonly RetrievalResult[]>;
  retrieve(query: string, request: RetrievalRequest): Promise<readonly RetrievalResult[]>;
}
