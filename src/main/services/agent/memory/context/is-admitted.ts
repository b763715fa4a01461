/*
 * Asks `decideSlotState` about a single item and reduces its answer to yes or no.
 */
import type { ScopeAuthority } from "../scope/build-scope-authority.ts";
import { type ContextSourceType, decideSlotState } from "../scope/decide-slot-state.ts";
import type { ContextOwner } from "../scope/find-owner-boundary-violations.ts";
import type { ScopeParams } from "../scope/scope-params.ts";

/**
 * What stays the same for all items of a run, while source type and owner change from one to the
 * next.
 */
export interface AdmittingRun {
  readonly authority: ScopeAuthority;
  readonly vaultId: string;
  readonly effectiveScopeParams?: ScopeParams | undefined;
}

/** Whether a run may be shown something that comes from there. */
export function isAdmitted(
  sourceType: ContextSourceType,
  owner: ContextOwner | undefined,
  { authority, vaultId, effectiveScopeParams }: AdmittingRun,
): boolean {
  // One item is judged at a time, hence a count of 1. Any status other than the two below admits
  // it, including one that is added later.
  const { status } = decideSlotState({
    sourceType,
    authority,
    owner,
    effectiveScopeParams,
    effectiveVaultId: vaultId,
    selectedCount: 1,
  });
  return status !== "denied" && status !== "omitted";
}
