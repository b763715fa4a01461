import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";

type Id = string | number;

/** What a request or a run may read. What is missing is not restricted. */
export interface ScopeParams {
  readonly projectId?: Id;
  readonly datastoreIds?: readonly Id[];
  readonly datasourceIds?: readonly Id[];
  readonly tagIds?: readonly Id[];
  readonly timeRange?: { readonly start: number; readonly end: number; readonly field: "ctime" | "mtime" };
}

/** The same list for the same ids, however they are written and ordered. Row keys begin at 1. */
export function normalizeScopeIdList(ids: unknown): string[] {
  if (!Array.isArray(ids)) return [];
  const texts = ids.map((id) => String(id).trim()).filter((id) => id !== "" && id !== "0");
  return [...new Set(texts)].sort();
}

export function toScopeParams({ projectId, datastoreIds }: DatastoreScope): ScopeParams {
  return { ...(projectId !== undefined && { projectId }), datastoreIds };
}
