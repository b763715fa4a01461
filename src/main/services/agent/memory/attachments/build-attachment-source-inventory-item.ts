/*
 * Sums up the attachment grants of a run in a single inventory item. Grants still active at the
 * given time count as selected, and from them follow the status, the scope decision and the counts
 * by kind. Some of these results can be replaced by values the caller passes in.
 */
import type { SourceInventoryItem } from "../context/receipt/source-inventory-item.ts";
import type { ScopeAuthority } from "../scope/build-scope-authority.ts";
import { decideSlotState, type SlotScopeDecision } from "../scope/decide-slot-state.ts";
import { type AttachmentGrant, isGrantExpired } from "./attachment-grant.ts";

interface AttachmentInventory {
  readonly authority: ScopeAuthority;
  readonly grants: readonly AttachmentGrant[];
  readonly now?: number;
  readonly omittedCount?: number;
  readonly trimmedCount?: number;
  readonly tokenEstimate?: number;
  readonly scope?: SlotScopeDecision;
  readonly selectionReason?: string;
}

/** What a run was shown of its attachments, for the record of its context. */
export function buildAttachmentSourceInventoryItem(inventory: AttachmentInventory): SourceInventoryItem {
  const { authority, grants, trimmedCount = 0, tokenEstimate = 0 } = inventory;
  const now = inventory.now ?? Date.now();
  // One clock reading serves all grants, so they are judged at the same moment.
  const active = grants.filter((grant) => grant.revokedAt === null && !isGrantExpired(grant, now));
  const selectedCount = active.length;
  // Read apart from the other defaults because it needs selectedCount. Of 5 grants with 1 revoked
  // and 1 expired, 3 are selected, 2 omitted and 5 make the total; an omittedCount of 4 from the
  // caller would make it 7.
  const { omittedCount = grants.length - selectedCount } = inventory;
  // Matters only while something is active: without active grants the status is "omitted" even
  // under a narrowed authority.
  const isNarrowed = authority.decision.status === "narrowed";
  return {
    type: "attachment",
    status: selectedCount === 0 ? "omitted" : isNarrowed ? "narrowed" : "selected",
    totalCount: selectedCount + omittedCount,
    selectedCount,
    omittedCount,
    trimmedCount,
    tokenEstimate,
    scope: inventory.scope ?? decideScope(authority, active),
    selectionReason: inventory.selectionReason ?? (selectedCount > 0 ? "attachment-grants" : "no-grants"),
    attachmentSourceKindCounts: countSourceKinds(active),
  };
}

/**
 * The first active grant alone stands for the owner; with none, no owner is passed.
 */
function decideScope(authority: ScopeAuthority, active: readonly AttachmentGrant[]): SlotScopeDecision {
  const [first] = active;
  return decideSlotState({
    sourceType: "attachment",
    authority,
    selectedCount: active.length,
    ...(first && { owner: { vaultId: first.vaultId, projectId: first.projectId } }),
  });
}

/**
 * Kinds without a grant are absent, not zero: two blocks give { block: 2 }.
 */
function countSourceKinds(grants: readonly AttachmentGrant[]): Record<string, number> {
  const kinds = Map.groupBy(grants, ({ sourceKind }) => sourceKind);
  return Object.fromEntries([...kinds].map(([kind, { length }]) => [kind, length]));
}
