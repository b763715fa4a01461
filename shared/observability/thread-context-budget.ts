/** Whether something was let in, and why not. */
export interface ScopeOutcome {
  /**
   * Any text fits, so the compiler finds no misspelt value.
   */
  readonly status: string;
  readonly reason?: string;
}

/**
 * `ownerSummary` and `factCounts` hold only numbers and perhaps a hash, not the facts themselves.
 */
export interface ContextSource {
  readonly type: string;
  readonly selectedCount: number;
  readonly omittedCount: number;
  readonly trimmedCount: number;
  readonly tokenEstimate: number;
  readonly scope?: ScopeOutcome;
  readonly selectionReason?: string;
  readonly ownerSummary?: { readonly count: number; readonly hash?: string };
  readonly factCounts?: {
    readonly projects: number;
    readonly preferences: number;
    readonly vaultLabels: number;
  };
}

/**
 * Every field is optional: even an empty object fits, and a reader must cope with the absence of
 * each.
 */
export interface PromptContribution {
  readonly tier?: string;
  readonly documentViewId?: string;
  readonly truncationReason?: string;
  readonly tokenEstimate?: number;
}

/**
 * The limits, where `ContextEstimate` has the sizes. Six parts have a partner there, such as
 * `historyBudget` and `historyTokens`; `currentUserMessageBudget` goes with `userMessageTokens`.
 * The type doesn't make the parts add up to `totalBudget`.
 */
export interface ContextAllocation {
  readonly totalBudget: number;
  readonly inputBudget: number;
  readonly outputReserve: number;
  readonly systemPromptBudget: number;
  readonly currentUserMessageBudget: number;
  readonly toolCatalogBudget: number;
  readonly historyBudget: number;
  readonly retrievalBudget: number;
  readonly derivedBudget: number;
  readonly unallocatedBudget: number;
}

/**
 * `totalTokens` is a value of its own, which the type doesn't tie to the sum of the others.
 */
export interface ContextEstimate {
  readonly systemPromptTokens: number;
  readonly historyTokens: number;
  readonly userMessageTokens: number;
  readonly toolCatalogTokens: number;
  readonly retrievalTokens: number;
  readonly derivedTokens: number;
  readonly totalTokens: number;
}

/** What the model was given to read for the latest answer, in tokens. */
export interface ThreadContextBudget {
  readonly threadId: string;
  readonly assemblyId: string;
  readonly model: string;
  /** Milliseconds since the epoch. */
  readonly capturedAt: number;
  readonly allocation: ContextAllocation;
  readonly estimated: ContextEstimate;
  readonly provenance?: unknown;
  /**
   * The type doesn't keep this estimate equal to `estimated.toolCatalogTokens`.
   */
  readonly toolCatalog: { readonly count: number; readonly tokenEstimate: number };
  readonly sources: readonly ContextSource[];
  /** What was cut, or points to a document. */
  readonly promptLayer?: { readonly contributions: readonly PromptContribution[] };
  readonly scopeAuthority?: ScopeOutcome;
}
