/*
 * Decides by a chain of early returns whether a piece of context reaches the model, and gives the
 * reason with it. Kinds that belong to the run are admitted on the authority alone; the others
 * also need a count, an owner and a pass through findOwnerBoundaryViolations. What is admitted
 * takes its status from the decision within the authority.
 */
import type { AuthorityDimension, ScopeAuthority } from "./build-scope-authority.ts";
import { type ContextOwner, findOwnerBoundaryViolations } from "./find-owner-boundary-violations.ts";
import type { ScopeParams } from "./scope-params.ts";

const OWNER_BOUND_SOURCES = ["retrieval", "derived", "block-context", "attachment"] as const;

/** What a model is shown. The first kinds come from somewhere, the others belong to the run as a whole. */
export type ContextSourceType =
  | (typeof OWNER_BOUND_SOURCES)[number]
  | "prompt-layer"
  | "conversation-history"
  | "current-user-message"
  | "tool-catalog"
  | "summary-checkpoint";

export interface SlotScopeDecision {
  readonly status: "selected" | "narrowed" | "denied" | "omitted" | "disabled";
  readonly reason:
    | "disabled"
    | "not-yet-hydrated"
    | "ambient-run-context"
    | "narrowed-to-effective-authority"
    | "within-effective-authority"
    | "missing-owner-metadata"
    | "outside-effective-authority";
  /**
   * Empty for "disabled" and "omitted", and only the violated ones where the owner lies outside.
   * Otherwise these are the boundaries of the authority.
   */
  readonly boundaryDimensions: readonly AuthorityDimension[];
}

export interface SlotScopeQuestion {
  readonly sourceType: ContextSourceType;
  readonly authority: ScopeAuthority;
  /** How many items of an owner were found. */
  readonly selectedCount?: number;
  readonly disabled?: boolean;
  readonly owner?: ContextOwner;
  /**
   * Without it the owner's vault isn't compared.
   */
  readonly effectiveVaultId?: string;
  readonly effectiveScopeParams?: ScopeParams;
}

/** Whether something may be shown to the model of a run, and why. */
export function decideSlotState(question: SlotScopeQuestion): SlotScopeDecision {
  const { sourceType, authority, selectedCount = 0, disabled, owner } = question;
  const { boundaryDimensions } = authority;
  // Comes before the other checks, so a disabled slot is never reported as denied or omitted.
  if (disabled) return { status: "disabled", reason: "disabled", boundaryDimensions: [] };
  // Returns before the count and the owner are looked at, since a prompt layer has neither.
  if (!isOwnerBound(sourceType)) return admit(authority, "ambient-run-context");
  // A count that was left out is taken as 0. This has to precede the check of the owner, or an
  // empty search would be reported as denied.
  if (selectedCount === 0) return { status: "omitted", reason: "not-yet-hydrated", boundaryDimensions: [] };
  // An unknown origin is refused even where the scope sets no limits.
  if (!owner) return { status: "denied", reason: "missing-owner-metadata", boundaryDimensions };
  const { effectiveVaultId, effectiveScopeParams } = question;
  const violations = findOwnerBoundaryViolations(owner, effectiveVaultId, effectiveScopeParams);
  if (violations.length > 0) {
    // With datastores "1" and "2" in the scope, an owner in datastore "5" gives just "datastore"
    // here.
    return { status: "denied", reason: "outside-effective-authority", boundaryDimensions: violations };
  }
  return admit(authority, "within-effective-authority");
}

function isOwnerBound(sourceType: ContextSourceType): boolean {
  // Compares with some because the types of includes on this constant list accept only its own
  // members, not the wider union.
  return OWNER_BOUND_SOURCES.some((type) => type === sourceType);
}

function admit(
  { decision: { status }, boundaryDimensions }: ScopeAuthority,
  reason: SlotScopeDecision["reason"],
): SlotScopeDecision {
  const isNarrowed = status === "narrowed";
  // For a narrowed authority, the reason that the caller passed is replaced, whichever kind of
  // source was asked about.
  return { status, reason: isNarrowed ? "narrowed-to-effective-authority" : reason, boundaryDimensions };
}
