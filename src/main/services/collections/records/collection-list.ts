/*
 * Lists collections in two stages: SQL filters the rows and orders them by their own columns, then
 * the item counts are looked up for the ids found and joined in memory. The count is no column of
 * the row, so a sort by it has to come last, on top of the order that SQL gave.
 */
import type {
  Collection,
  CollectionStatus,
  ListedCollection,
} from "../../../../../shared/collections/collection-record.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { countCollectionItems } from "../../data-grid/queries/collections-counts.ts";
import { type CollectionRow, toCollection } from "./collection-rows.ts";

export interface CollectionListRequest {
  /** "active" unless it is given. */
  readonly status?: CollectionStatus | "all" | undefined;
  /** "%" and "_" in it stand for any text and any character. */
  readonly nameContains?: string | undefined;
  readonly sorts?: readonly CollectionSort[] | undefined;
}

interface CollectionSort {
  readonly field: string;
  readonly direction: string;
}

const SORTABLE_COLUMNS = ["name", "ctime", "mtime"];

/** Counts what the collections hold, and so looks for each of their blocks: to be done in a thread. */
export function listCollectionRows(
  vault: QueryConnection,
  { status = "active", nameContains, sorts = [] }: CollectionListRequest,
): ListedCollection[] {
  let query = vault.compose.selectFrom("vault_collection").selectAll();
  if (status !== "all") query = query.where("status", "=", status);
  if (nameContains) query = query.where("name", "like", `%${nameContains}%`);
  // Only names from this list reach the ORDER BY; "itemCount" and unknown fields drop out. With a
  // sort by itemCount alone nothing is left, so the rows come by mtime, newest first, before they
  // are sorted by count.
  const stored = sorts.filter(({ field }) => SORTABLE_COLUMNS.includes(field));
  for (const { field, direction } of stored.length > 0 ? stored : [{ field: "mtime", direction: "desc" }]) {
    query = query.orderBy(field, direction === "asc" ? "asc" : "desc");
  }
  return sortByItemCount(countItems(vault, vault.all<CollectionRow>(query).map(toCollection)), sorts);
}

function countItems(vault: QueryConnection, collections: readonly Collection[]): ListedCollection[] {
  const counts = countCollectionItems(
    vault,
    collections.map(({ _id }) => _id),
  );
  // A collection that the counts don't mention gets zeros, so the sort has a number for each.
  return collections.map((collection) => ({
    ...collection,
    ...(counts.get(collection._id) ?? { itemCount: 0, distinctSourceCount: 0 }),
  }));
}

/** Collections with equal counts keep their order. */
function sortByItemCount(
  collections: ListedCollection[],
  sorts: readonly CollectionSort[],
): ListedCollection[] {
  // Its place among the sorts doesn't matter: name "asc" followed by itemCount "desc" gives the
  // highest count first, and names in order only among equal counts.
  const sort = sorts.find(({ field }) => field === "itemCount");
  if (!sort) return collections;
  const sign = sort.direction === "asc" ? 1 : -1;
  return collections.toSorted((one, other) => sign * (one.itemCount - other.itemCount));
}
