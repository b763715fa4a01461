import { type RawBuilder, sql } from "kysely";
import { comparedQuery } from "../../../../../shared/search/compared-text.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { normalizeFtsOperatorQuery } from "../../../database/queries/normalize-fts-operator-query.ts";
import { findDatastoresInDeletion } from "../../data-grid/queries/datastores-in-deletion.ts";
import { allOf, isAmong, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { findEntries, MANY_PASSAGES } from "./find-entries.ts";
import { type PassageSearch, sumUpPassages } from "./find-fitting-passages.ts";
import { isFindable } from "./is-findable.ts";
import { planSearch, toExpression } from "./search-plan.ts";
import { listSpelledWords, readSearchTree, type SearchTree } from "./search-tree.ts";

/**
 * For SQL: the entries that a person finds by these words, each perhaps more than once, for lists that have an order of
 * their own. What lies beside all entries, such as a folder, stands for itself. The scope tells which datastores decide how
 * the words are spelled. The list itself has to leave out what is in others.
 */
export function selectFoundEntries(
  db: QueryConnection,
  query: string,
  scope?: MaybeCondition,
): RawBuilder<{ _id: number }> {
  const search = { scope, inDeletion: findDatastoresInDeletion(db), isByDatastore: true, isForPeople: true };
  const typed = readSearchTree(normalizeFtsOperatorQuery(comparedQuery(query)).expression);
  const passages = sumUpPassages(db, search, typed);
  const others =
    passages.totalCount > MANY_PASSAGES
      ? selectHolders(db, search, passages.spelled)
      : sql`SELECT entry FROM block_entry WHERE ${isAmong("block", findEntries(db, search, typed, passages).ids)}`;
  return sql`${selectFitting(db, search, passages.spelled)} UNION ALL ${others}`;
}

/** The entries with a passage that fits by itself. Only for short words the passages themselves have to be read. */
function selectFitting(db: QueryConnection, search: PassageSearch, spelled: SearchTree): RawBuilder<unknown> {
  const { indexed, condition } = planSearch(db, spelled);
  const found = indexed && sql<never>`fts_block MATCH ${toExpression(indexed)}`;
  if (!condition) {
    const id = sql.ref("fts_block.rowid");
    return sql`
      SELECT coalesce(held.entry, ${id}) AS _id FROM fts_block LEFT JOIN block_entry AS held ON held.block = ${id}
      WHERE ${allOf([found, isFindable(search, id)])}`;
  }
  const source = found ? sql`fts_block CROSS JOIN block ON block._id = fts_block.rowid` : sql`block`;
  return sql`
    SELECT coalesce(held.entry, block._id) AS _id FROM ${source} LEFT JOIN block_entry AS held ON held.block = block._id
    WHERE ${allOf([found, condition, isFindable(search), search.scope])}`;
}

/** The entries that hold very common words, wherever in them: no list needs to know which passages are closest. */
function selectHolders(db: QueryConnection, search: PassageSearch, spelled: SearchTree): RawBuilder<unknown> {
  const plans = listSpelledWords(spelled).map((word) => planSearch(db, word));
  // To look through all texts for a short word takes long.
  if (plans.length === 0 || plans.some(({ condition }) => condition)) return sql`SELECT 0 WHERE false`;
  const holders = plans.map(({ indexed }) => {
    const isHolder = allOf([
      sql`fts_block MATCH ${toExpression(indexed!)}`,
      isFindable(search, sql.ref("fts_block.rowid")),
    ]);
    return sql`SELECT held.entry FROM fts_block CROSS JOIN block_entry AS held ON held.block = fts_block.rowid
      WHERE ${isHolder}`;
  });
  return sql`SELECT entry FROM (${sql.join(holders, sql` INTERSECT `)})`;
}
