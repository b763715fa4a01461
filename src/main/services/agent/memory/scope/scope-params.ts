import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";

type Id = string | number;

/** Block times in milliseconds. A bound that is missing is open. */
export interface ScopeTimeRange {
  readonly start?: number;
  readonly end?: number;
  /** Which of a block's times counts: "ctime" unless it is named. */
  readonly field?: "ctime" | "mtime";
}

/** What a request or a run may read. What is missing is not restricted. */
export interface ScopeParams {
  readonly projectId?: Id;
  readonly datastoreIds?: readonly Id[];
  readonly datasourceIds?: readonly Id[];
  readonly tagIds?: readonly Id[];
  readonly timeRange?: ScopeTimeRange;
}

/** The same list for the same ids, however they are written and ordered. Row keys begin at 1. */
export function normalizeScopeIdList(ids: unknown): string[] {
  if (!Array.isArray(ids)) return [];
  const texts = ids.map((id) => String(id).trim()).filter((id) => id !== "" && id !== "0");
  return [...new Set(texts)].sort();
}

/** The ids that all lists have. */
export function intersectIdLists(
  base: readonly string[],
  ...lists: readonly (readonly string[])[]
): string[] {
  return base.filter((id) => lists.every((list) => list.includes(id)));
}

export function toScopeParams({ projectId, datastoreIds }: DatastoreScope): ScopeParams {
  return { ...(projectId !== undefined && { projectId }), datastoreIds };
}
