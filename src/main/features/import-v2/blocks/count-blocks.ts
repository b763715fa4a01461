import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import { regionScopeWhere } from "./region-scope-where.ts";

export function countDatastoreBlocks(vault: QueryConnection, datastoreId: number): number {
  return vault.get<{ count: number }>("SELECT count(*) AS count FROM block WHERE datastore = ?", datastoreId)!
    .count;
}

export function countRegionBlocks(vault: QueryConnection, datastoreId: number, scope: RegionScope): number {
  const { clause, params } = regionScopeWhere(scope);
  const sql = `SELECT count(*) AS count FROM block AS b WHERE b.datastore = ?${clause}`;
  return vault.get<{ count: number }>(sql, datastoreId, ...params)!.count;
}
