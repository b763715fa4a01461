import type { RegionScope } from "../framework/region-scope.ts";

export interface WhereFragment {
  readonly clause: string;
  readonly params: readonly number[];
}

/** What limits a query's WHERE condition on `block` to a region: its root and all blocks below it. */
export function regionScopeWhere(scope?: RegionScope, alias = "b"): WhereFragment {
  if (!scope) return { clause: "", params: [] };
  return { clause: ` AND (${alias}._id = ? OR ${alias}.root_id = ?)`, params: [scope.rootId, scope.rootId] };
}
