import type { CitationMap } from "../../../../vault-query/citations/citation-map.ts";
import type { ContextOwner } from "../../scope/find-owner-boundary-violations.ts";

/** What a run took from one source of context, without its texts. */
export interface SlotInput<Reason extends string> {
  readonly selected: number;
  /** Refused, since the run may not read them, or left out to fit. */
  readonly omitted: number;
  readonly tokenEstimate: number;
  /** Where each of the selected items comes from. */
  readonly owners: readonly ContextOwner[];
  /** Why the selection came out as it did. */
  readonly reason: Reason;
}

export const RetrievalSelectionReason = {
  SCOPE_DENIED: "scope-denied",
  NO_HITS: "no-hits",
  FTS5_RANK_RECENCY: "keyword-rank",
  RECENCY_FALLBACK: "recency-fallback",
  BACKEND_ERROR: "backend-error",
  BUDGET_ZERO: "budget-zero",
} as const;
export type RetrievalSelectionReason =
  (typeof RetrievalSelectionReason)[keyof typeof RetrievalSelectionReason];

export type RetrievalSlotInput = SlotInput<RetrievalSelectionReason>;

export const DerivedSelectionReason = {
  BUDGET_ZERO: "budget-zero",
  BACKEND_ERROR: "backend-error",
  NO_FACTS: "no-derived-facts",
  SCOPE_DENIED: "scope-denied",
  AGGREGATION: "aggregation",
} as const;
export type DerivedSelectionReason = (typeof DerivedSelectionReason)[keyof typeof DerivedSelectionReason];

export interface DerivedFactCounts {
  readonly projects: number;
  readonly preferences: number;
  readonly vaultLabels: number;
}

export const NO_FACTS: DerivedFactCounts = { projects: 0, preferences: 0, vaultLabels: 0 };

export interface DerivedSlotInput extends SlotInput<DerivedSelectionReason> {
  readonly factCounts: DerivedFactCounts;
}

export const CollectionContextReason = {
  BUDGET_ZERO: "budget-zero",
  BACKEND_ERROR: "backend-error",
  NOT_FOUND: "not-found",
  ALL_OMITTED: "all-omitted",
  NO_LIVE_BLOCKS: "no-live-blocks",
  RESOLVED: "resolved",
} as const;
export type CollectionContextReason = (typeof CollectionContextReason)[keyof typeof CollectionContextReason];

export interface BlockContextSlotInput extends SlotInput<CollectionContextReason> {
  /** How many blocks are gone from the vault. */
  readonly tombstoned: number;
  /** What the model reads; empty where there is nothing to read. */
  readonly renderedContext: string;
  /** Leads from the handles in it back to the blocks. */
  readonly citationMap: CitationMap;
}
