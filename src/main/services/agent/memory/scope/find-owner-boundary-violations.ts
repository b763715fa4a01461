import { toVaultId } from "../../../../database/vault-names.ts";
import { type AuthorityDimension, inOrder } from "./build-scope-authority.ts";
import { normalizeScopeIdList, type ScopeParams } from "./scope-params.ts";

type Id = string | number | null;

/** Where a block, a hit of a search or an attachment comes from. */
export interface ContextOwner {
  readonly vaultId?: string | null;
  readonly projectId?: Id;
  readonly datastoreId?: Id;
  readonly datasourceId?: Id;
  readonly tagIds?: readonly (string | number)[];
}

/** In which respects something lies outside what may be read. */
export function findOwnerBoundaryViolations(
  owner: ContextOwner,
  effectiveVaultId: string | undefined,
  scope: ScopeParams = {},
): AuthorityDimension[] {
  const { vaultId, projectId, datastoreId, datasourceId, tagIds } = owner;
  const isIn = (allowed: readonly string[] | undefined, ids: unknown) =>
    !allowed || normalizeScopeIdList(ids).some((id) => allowed.includes(id));
  const isWithin: Partial<Record<AuthorityDimension, boolean>> = {
    vault: !effectiveVaultId || !vaultId || toVaultId(vaultId) === toVaultId(effectiveVaultId),
    project: !scope.projectId || !projectId || String(projectId) === String(scope.projectId),
    datastore: isIn(findAllowedDatastores(scope), [datastoreId ?? ""]),
    datasource: isIn(findAllowed(scope.datasourceIds), [datasourceId ?? ""]),
    tag: isIn(findAllowed(scope.tagIds), tagIds),
  };
  const dimensions = Object.keys(isWithin) as AuthorityDimension[];
  return inOrder(dimensions.filter((dimension) => !isWithin[dimension]));
}

function findAllowed(ids: ScopeParams["datastoreIds"]): readonly string[] | undefined {
  const allowed = normalizeScopeIdList(ids);
  return allowed.length > 0 ? allowed : undefined;
}

/** A project that covers nothing lets nothing be read; elsewhere an empty list is no restriction. */
function findAllowedDatastores({ projectId, datastoreIds }: ScopeParams): readonly string[] | undefined {
  return findAllowed(datastoreIds) ?? (projectId && datastoreIds ? [] : undefined);
}
