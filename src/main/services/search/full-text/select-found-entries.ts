import { type RawBuilder, sql } from "kysely";
import { comparedQuery } from "../../../../../shared/search/compared-text.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { normalizeFtsOperatorQuery } from "../../../database/queries/normalize-fts-operator-query.ts";
import { findDatastoresInDeletion } from "../../data-grid/queries/datastores-in-deletion.ts";
import { allOf, isAmong, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { findEntries, MANY_PASSAGES } from "./find-entries.ts";
import { sumUpPassages } from "./find-fitting-passages.ts";
import { isFindable } from "./is-findable.ts";
import { planSearch, toExpression } from "./search-plan.ts";
import { listSpelledWords, readSearchTree, type SearchTree } from "./search-tree.ts";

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
  const search = { scope, inDeletion: findDatastoresInDeletion(db), isByDatastore: true, isForPeople: true };
  const typed = readSearchTree(normalizeFtsOperatorQuery(comparedQuery(query)).expression);
  const passages = sumUpPassages(db, search, typed);
  const others =
    passages.totalCount > MANY_PASSAGES
      ? selectHolders(db, passages.spelled, scope)
      : sql`SELECT entry FROM block_entry WHERE ${isAmong("block", findEntries(db, search, typed, passages).ids)}`;
  const { indexed, condition } = planSearch(db, passages.spelled);
  const source = indexed ? sql`fts_block CROSS JOIN block ON block._id = fts_block.rowid` : sql`block`;
  const fits = allOf([
    indexed && sql`fts_block MATCH ${toExpression(indexed)}`,
    condition,
    isFindable(search),
    scope,
  ]);
  return sql`
    SELECT coalesce(held.entry, block._id) AS _id FROM ${source}
      LEFT JOIN block_entry AS held ON held.block = block._id WHERE ${fits}
    UNION ALL ${others}`;
}

/** The entries that hold very common words, wherever in them: no list needs to know which passages are closest. */
function selectHolders(
  db: QueryConnection,
  spelled: SearchTree,
  scope: MaybeCondition,
): RawBuilder<{ entry: number }> {
  const plans = listSpelledWords(spelled).map((word) => planSearch(db, word));
  // To look through all texts for a short word takes long.
  if (plans.length === 0 || plans.some(({ condition }) => condition)) return sql`SELECT 0 WHERE false`;
  const holders = plans.map(({ indexed }) => {
    const isHolder = allOf([
      sql`fts_block MATCH ${toExpression(indexed!)}`,
      isFindable({}, sql.ref("fts_block.rowid")),
      scope && sql<never>`EXISTS (SELECT 1 FROM block WHERE block._id = fts_block.rowid AND ${scope})`,
    ]);
    return sql`SELECT held.entry FROM fts_block CROSS JOIN block_entry AS held ON held.block = fts_block.rowid
      WHERE ${isHolder}`;
  });
  return sql`SELECT entry FROM (${sql.join(holders, sql` INTERSECT `)})`;
}
