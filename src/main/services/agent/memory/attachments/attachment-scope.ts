import { toVaultId } from "../../../../database/vault-names.ts";
import type { ScopeAuthority } from "../scope/build-scope-authority.ts";
import { computeScopeLockHash } from "../scope/compute-scope-lock-hash.ts";
import { decideSlotState, type SlotScopeDecision } from "../scope/decide-slot-state.ts";
import type { ContextOwner } from "../scope/find-owner-boundary-violations.ts";
import type { ScopeParams } from "../scope/scope-params.ts";
import type { AttachmentGrant, AttachmentSourceKind } from "./attachment-grant.ts";
import { AttachmentGrantError } from "./attachment-grant-error.ts";

/** Under which scope a run asks. */
export interface AskingScope {
  readonly scopeAuthority: ScopeAuthority;
  /** The ids behind the authority, which holds only their digests. */
  readonly effectiveScopeParams?: ScopeParams;
  readonly effectiveVaultId?: string;
}

export interface SourceToGrant extends AskingScope {
  readonly vaultId: string;
  readonly projectId?: string | null;
  readonly sourceKind: AttachmentSourceKind;
  /** Where a block lies. An upload only belongs to its vault and project. */
  readonly owner?: ContextOwner;
}

export type CurrentUse = Partial<AskingScope> & { readonly owner?: ContextOwner };

type JudgedUse = Required<AskingScope> & { readonly owner: ContextOwner };

type Admission = Pick<SlotScopeDecision, "reason" | "boundaryDimensions"> & {
  readonly status: "selected" | "narrowed";
};

/** Fails for what the conversation may not read. */
export function admitSource(source: SourceToGrant): Admission {
  const { scopeAuthority, vaultId, projectId = null, effectiveVaultId = vaultId, sourceKind } = source;
  if (scopeAuthority.decision.status === "denied") {
    throw denied("Attachment source cannot be granted under denied scope authority");
  }
  assertRawEffectiveScope(scopeAuthority, source.effectiveScopeParams);
  const owner = source.owner ?? { vaultId, projectId };
  const { effectiveScopeParams: scope = {} } = source;
  return admit(
    {
      scopeAuthority,
      effectiveVaultId,
      owner,
      effectiveScopeParams: sourceKind === "block" ? scope : askOnlyWhatIsKnown(scope, owner),
    },
    "Attachment source is outside active scope authority",
  );
}

/**
 * Fails where a conversation may read something else now than when an entry was attached. Files belong to their conversation,
 * whatever else it may read.
 */
export function assertGrantScopeForUse(grant: AttachmentGrant, use: CurrentUse): void {
  const { scopeAuthority, owner, effectiveScopeParams = {}, effectiveVaultId = grant.vaultId } = use;
  if (!scopeAuthority) throw denied("Current scope authority is required to use attachment grant");
  if (!owner) throw denied("Current source owner metadata is required to use attachment grant");
  if (grant.sourceKind === "pending_upload") assertSamePlace(grant, owner, effectiveVaultId);
  else assertSameScope(grant, { scopeAuthority, effectiveScopeParams, effectiveVaultId, owner });
}

function assertSameScope(grant: AttachmentGrant, use: JudgedUse): void {
  const { scopeAuthority, effectiveScopeParams, owner } = use;
  if (scopeAuthority.decision.status === "denied") {
    throw denied("Current scope authority denies attachment grant use");
  }
  if (computeScopeLockHash(scopeAuthority) !== grant.scopeLockHash) {
    throw denied("Current scope authority does not match attachment grant authority");
  }
  assertRawEffectiveScope(scopeAuthority, effectiveScopeParams);
  admit(
    { ...use, effectiveScopeParams: askOnlyWhatIsKnown(effectiveScopeParams, owner) },
    "Attachment grant is no longer inside active scope authority",
  );
}

/** Whoever asks has found the file in the folders of a conversation, which may be a branch of the one it was attached to. */
function assertSamePlace(grant: AttachmentGrant, owner: ContextOwner, effectiveVaultId: string): void {
  const vaultIds = [effectiveVaultId, owner.vaultId ?? grant.vaultId].map(toVaultId);
  const isOfVault = vaultIds.every((vaultId) => vaultId === toVaultId(grant.vaultId));
  if (isOfVault && (owner.projectId ?? null)?.toString() === grant.projectId?.toString()) return;
  throw denied("Attachment grant is no longer inside active scope authority: outside-effective-authority");
}

/** An empty list is an answer, too. */
function assertRawEffectiveScope({ effective }: ScopeAuthority, scope: ScopeParams = {}): void {
  const isRequired: Readonly<Record<keyof ScopeParams, boolean>> = {
    projectId: effective.project.present,
    datastoreIds: effective.datastores.present,
    datasourceIds: effective.datasources.present,
    tagIds: effective.tags.present,
    timeRange: effective.timeRange.present,
  };
  const dimensions = Object.keys(isRequired) as (keyof ScopeParams)[];
  const missing = dimensions.filter((dimension) => isRequired[dimension] && !isGiven(scope[dimension]));
  if (missing.length > 0) {
    const names = missing.join(", ");
    throw denied(`Raw effective scope is required to create or use attachment grant: ${names}`);
  }
}

const isGiven = (value: unknown) => value !== undefined && value !== null && value !== "";

function admit(use: AskingScope & { readonly owner: ContextOwner }, complaint: string): Admission {
  const { scopeAuthority: authority, ...place } = use;
  const question = { sourceType: "attachment", authority, selectedCount: 1, ...place } as const;
  const { status, reason, boundaryDimensions } = decideSlotState(question);
  if (status !== "selected" && status !== "narrowed") throw denied(`${complaint}: ${reason}`);
  return { status, reason, boundaryDimensions };
}

/** An upload has no datastore, and what was attached under the same scope was judged by all of it then. */
function askOnlyWhatIsKnown({ projectId, datastoreIds }: ScopeParams, owner: ContextOwner): ScopeParams {
  return {
    ...(projectId !== undefined && { projectId }),
    ...(datastoreIds && owner.datastoreId && { datastoreIds }),
  };
}

const denied = (message: string) => new AttachmentGrantError("scope_denied", message);
