/*
 * Builds the inventory entries that tell how much a run was shown from each source. Readings of
 * retrieval, derived facts and blocks pass through one shared builder, which hands over to the
 * disabled entry when a source had no input. What belongs to the run as a whole comes with plain
 * counts instead of a reading. In each case the scope decision is made by decideSlotState, while
 * the entry's own status is set here.
 */
import type { ScopeAuthority } from "../../scope/build-scope-authority.ts";
import {
  type ContextSourceType,
  decideSlotState,
  type SlotScopeDecision,
} from "../../scope/decide-slot-state.ts";
import type { DerivedSlotReading, SlotReading } from "./read-slot-inputs.ts";
import type { DerivedFactCounts } from "./slot-input.ts";

/** How much a run was shown from one source. */
export interface SourceInventoryItem {
  readonly type: ContextSourceType;
  readonly status: SlotScopeDecision["status"];
  readonly totalCount: number;
  readonly selectedCount: number;
  /** Refused. */
  readonly omittedCount: number;
  /** Shortened or dropped to fit. */
  readonly trimmedCount: number;
  readonly tokenEstimate: number;
  readonly scope: SlotScopeDecision;
  readonly selectionReason?: string;
  readonly factCounts?: DerivedFactCounts;
  readonly attachmentSourceKindCounts?: Readonly<Record<string, number>>;
}

/**
 * The fields in the partial half may be left out: the counts then become 0, and the status comes
 * from the authority.
 */
export type AmbientCounts = Pick<SourceInventoryItem, "totalCount" | "selectedCount" | "tokenEstimate"> &
  Partial<Pick<SourceInventoryItem, "omittedCount" | "trimmedCount" | "status">>;

const NOTHING = { totalCount: 0, selectedCount: 0, omittedCount: 0, trimmedCount: 0, tokenEstimate: 0 };

/** For what belongs to the run as a whole. */
export function buildAmbientSourceInventoryItem(
  type: ContextSourceType,
  authority: ScopeAuthority,
  counts: AmbientCounts,
): SourceInventoryItem {
  const { selectedCount } = counts;
  const scope = decideSlotState({ sourceType: type, authority, selectedCount });
  // The order of the spreads matters: zeros first, then the caller's counts over them. A status in
  // the counts also replaces that of the authority, since it comes later.
  return { type, status: authority.decision.status, ...NOTHING, ...counts, scope };
}

export function buildRetrievalSourceInventoryItem(
  reading: SlotReading,
  authority: ScopeAuthority,
): SourceInventoryItem {
  return buildOwnedItem("retrieval", reading, authority);
}

export function buildDerivedSourceInventoryItem(
  { factCounts, ...reading }: DerivedSlotReading,
  authority: ScopeAuthority,
): SourceInventoryItem {
  const item = buildOwnedItem("derived", reading, authority);
  // An absent source gets no fact counts at all, so zeros in an entry mean that the source was
  // present and reported none.
  return reading.isPresent ? { ...item, factCounts } : item;
}

export function buildBlockContextSourceInventoryItem(
  reading: SlotReading,
  authority: ScopeAuthority,
): SourceInventoryItem {
  return buildOwnedItem("block-context", reading, authority);
}

export function buildDisabledSourceInventoryItem(
  type: ContextSourceType,
  authority: ScopeAuthority,
): SourceInventoryItem {
  const scope = decideSlotState({ sourceType: type, authority, disabled: true });
  return { type, status: "disabled", ...NOTHING, scope, selectionReason: "disabled" };
}

/**
 * Only the first owner is taken from the reading, and it alone goes into the scope decision. With
 * an empty list it is undefined, and the decision is asked for without an owner.
 */
function buildOwnedItem(
  type: ContextSourceType,
  { isPresent, selected, omitted, tokenEstimate, owners: [owner], reason }: SlotReading,
  authority: ScopeAuthority,
): SourceInventoryItem {
  if (!isPresent) return buildDisabledSourceInventoryItem(type, authority);
  const isNarrowed = authority.decision.status === "narrowed";
  // An empty selection counts as omitted even under a narrowed authority; only then does narrowed
  // win over selected. With 3 selected and 2 omitted the total is 5. Trimmed stays 0, because a
  // reading has a single number for everything left out.
  return {
    type,
    status: selected === 0 ? "omitted" : isNarrowed ? "narrowed" : "selected",
    totalCount: selected + omitted,
    selectedCount: selected,
    omittedCount: omitted,
    trimmedCount: 0,
    tokenEstimate,
    scope: decideSlotState({
      sourceType: type,
      authority,
      selectedCount: selected,
      ...(owner && { owner: { vaultId: owner.vaultId, projectId: owner.projectId } }),
    }),
    selectionReason: reason,
  };
}
