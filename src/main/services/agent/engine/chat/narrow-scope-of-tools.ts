import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import type { DatabaseAPI } from "../../../../database/database-api.ts";
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import { intersectIdLists, normalizeScopeIdList, type ScopeParams } from "../../memory/scope/scope-params.ts";
import type { RuntimeScopeAuthority } from "./resolve-runtime-scope-authority.ts";

interface ScopedRun extends Pick<RuntimeScopeAuthority, "scopeParams" | "datastoreScope"> {
  readonly vaultId: string;
  readonly threadId: string;
}

/**
 * The datastores that the tools of a run may read. Tools know no other limits: a run that may only read what has certain
 * tags, or is from a certain time, can't read the vault with them at all.
 */
export function narrowScopeOfTools(
  { vaultId, threadId, scopeParams, datastoreScope }: ScopedRun,
  database: Pick<DatabaseAPI, "vault">,
): DatastoreScope | undefined {
  const datasourceIds = normalizeScopeIdList(scopeParams.datasourceIds);
  const isFiner = isFinerThanDatastores(scopeParams);
  if (!isFiner && datasourceIds.length === 0) return datastoreScope;
  const readable = isFiner ? [] : findDatastores(database, vaultId, datasourceIds);
  return {
    source: "request",
    vaultId,
    threadId,
    lockSource: "request",
    ...datastoreScope,
    datastoreIds: datastoreScope ? intersectIdLists(readable, datastoreScope.datastoreIds) : readable,
  };
}

export function isFinerThanDatastores({ timeRange, tagIds }: ScopeParams): boolean {
  return timeRange !== undefined || normalizeScopeIdList(tagIds).length > 0;
}

/** Whether a model can read on with a tool in what it is given. */
export function findUsableTools(scopeParams: ScopeParams, hasTool: HasTool): HasTool {
  if (!isFinerThanDatastores(scopeParams)) return hasTool;
  // The others find nothing in the vault.
  return (actionId) => actionId.startsWith("fs.") && hasTool(actionId);
}

function findDatastores(
  database: Pick<DatabaseAPI, "vault">,
  vaultId: string,
  datasourceIds: readonly string[],
): string[] {
  if (!vaultId) return [];
  const sql = "SELECT _id AS id FROM datastore WHERE datasource IN (SELECT value FROM json_each(?))";
  const rows = database.vault(vaultId).all<{ id: number }>(sql, JSON.stringify(datasourceIds.map(Number)));
  return rows.map(({ id }) => String(id));
}
