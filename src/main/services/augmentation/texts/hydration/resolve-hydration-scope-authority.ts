import { toVaultId } from "../../../../database/vault-names.ts";
import type { ActionWorkHandlerRequest } from "../../../action-registry/work/action-work-descriptor.ts";
import { canonicalJson } from "../../../agent/memory/canonical-json.ts";
import {
  type AuthorityDimension,
  buildScopeAuthority,
  type ScopeAuthority,
} from "../../../agent/memory/scope/build-scope-authority.ts";
import { type ScopeParams, toScopeParams } from "../../../agent/memory/scope/scope-params.ts";
import { readWorkContextRecovery, readWorkContextSnapshot } from "./work-context-snapshot.ts";

export interface HydrationScope {
  readonly scopeAuthority: ScopeAuthority;
  readonly effectiveScopeParams?: ScopeParams;
}

/** What work may read: what its caller may. Work that was put off keeps to what held then, or reads nothing. */
export function resolveHydrationScopeAuthority(
  { actionContext, job }: Pick<ActionWorkHandlerRequest, "actionContext" | "job">,
  vaultId: string,
): HydrationScope {
  const { datastoreScope } = actionContext.ctx.capabilities.data;
  const callersParams = datastoreScope && toScopeParams(datastoreScope);
  if (!job) return scopeOf(callersParams);
  const snapshot = readWorkContextSnapshot(job);
  if (!snapshot) return deny();
  const { scopeAuthority } = snapshot;
  const isOfVault = toVaultId(snapshot.vault.vaultId) === toVaultId(vaultId);
  const recovery = readWorkContextRecovery(job);
  if (!isOfVault || recovery === null) return deny(scopeAuthority);
  const isOfSnapshot =
    !recovery ||
    (recovery.snapshotId === snapshot.snapshotId && toVaultId(recovery.vaultId) === toVaultId(vaultId));
  const effectiveScopeParams = recovery?.effectiveScopeParams ?? callersParams;
  const isSameScope = agree(scopeOf(effectiveScopeParams).scopeAuthority, scopeAuthority);
  if (!isOfSnapshot || !isSameScope) return deny(scopeAuthority);
  return { scopeAuthority, ...(effectiveScopeParams && { effectiveScopeParams }) };
}

function scopeOf(effectiveScopeParams: ScopeParams | undefined): HydrationScope {
  if (!effectiveScopeParams) return { scopeAuthority: buildScopeAuthority({}) };
  return { scopeAuthority: buildScopeAuthority({ effectiveScopeParams }), effectiveScopeParams };
}

/** Whether both let the same be read, whoever set the limits. */
function agree(one: ScopeAuthority, other: ScopeAuthority): boolean {
  return canonicalJson(one.effective) === canonicalJson(other.effective);
}

function deny(authority?: ScopeAuthority): HydrationScope {
  const isLimit = (dimension: AuthorityDimension) => dimension !== "vault" && dimension !== "thread";
  const limits = authority?.boundaryDimensions.filter(isLimit) ?? [];
  const deniedDimensions: readonly AuthorityDimension[] = limits.length > 0 ? limits : ["vault"];
  return { scopeAuthority: buildScopeAuthority({ deniedDimensions }) };
}
