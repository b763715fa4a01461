import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { normalizeFtsOperatorQuery } from "../../../database/queries/normalize-fts-operator-query.ts";
import { allOf, isAmong, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { findEntries } from "./find-entries.ts";
import { sumUpPassages } from "./find-fitting-passages.ts";
import { isFindable } from "./is-findable.ts";
import { planSearch, toExpression } from "./search-plan.ts";
import { readSearchTree } from "./search-tree.ts";

/**
 * For SQL: the entries that a person finds by these words, each perhaps more than once, for lists that have an order of
 * their own. What lies beside all entries, such as a folder, stands for itself. The scope tells of which datastores a block
 * of `block` has to be.
 */
export function selectFoundEntries(
  db: QueryConnection,
  query: string,
  scope?: MaybeCondition,
): RawBuilder<{ _id: number }> {
  const search = { scope, isByDatastore: true, isForPeople: true };
  const typed = readSearchTree(normalizeFtsOperatorQuery(query.replaceAll("\0", " ")).expression);
  const passages = sumUpPassages(db, search, typed);
  const { ids } = findEntries(db, search, typed, passages);
  const { indexed, condition } = planSearch(db, passages.spelled);
  const source = indexed ? sql`fts_block CROSS JOIN block ON block._id = fts_block.rowid` : sql`block`;
  const fits = allOf([
    indexed && sql`fts_block MATCH ${toExpression(indexed)}`,
    condition,
    isFindable({}),
    scope,
  ]);
  return sql`
    SELECT coalesce(held.entry, block._id) AS _id FROM ${source}
      LEFT JOIN block_entry AS held ON held.block = block._id WHERE ${fits}
    UNION ALL SELECT held.entry FROM block_entry AS held WHERE ${isAmong("held.block", ids)}`;
}
