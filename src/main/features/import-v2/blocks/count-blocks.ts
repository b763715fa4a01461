import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import { regionScopeWhere } from "./region-scope-where.ts";

/** How many blocks a datastore has, or one region of it. */
export function countBlocks(vault: QueryConnection, datastoreId: number, scope?: RegionScope): number {
  const { clause, params } = regionScopeWhere(scope);
  const sql = `SELECT count(*) AS count FROM block AS b WHERE b.datastore = ?${clause}`;
  return vault.get<{ count: number }>(sql, datastoreId, ...params)!.count;
}
