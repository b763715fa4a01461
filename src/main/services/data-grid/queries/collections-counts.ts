/*
 * Counts the live items of collections and the datastores behind them, with one grouped query for
 * each count. Both take the ids as a single JSON parameter, so the SQL stays the same for any
 * number of collections. The result follows the item counts, and the caller has to supply zeros
 * for collections that it lacks.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { IS_BLOCK_OF_ITEM } from "../../collections/records/is-block-of-item.ts";

export interface CollectionCounts {
  readonly itemCount: number;
  /** The datastores from which the items come. */
  readonly distinctSourceCount: number;
}

const COUNT_ITEMS = `
  SELECT collection_id AS id, count(*) AS count FROM vault_collection_item
  WHERE state = 'live' AND collection_id IN (SELECT value FROM json_each(?)) GROUP BY collection_id`;

const COUNT_SOURCES = `
  SELECT item.collection_id AS id, count(DISTINCT block.datastore) AS count
  FROM vault_collection_item AS item JOIN block ON ${IS_BLOCK_OF_ITEM}
  WHERE item.state = 'live' AND item.collection_id IN (SELECT value FROM json_each(?))
    AND block.datastore NOT IN (SELECT _id FROM datastore WHERE status = 'deleting')
  GROUP BY item.collection_id`;

/** The counts of the collections that have live items. */
export function countCollectionItems(
  db: QueryConnection,
  collectionIds: readonly number[],
): Map<number, CollectionCounts> {
  if (collectionIds.length === 0) return new Map();
  const count = (query: string) =>
    db.all<{ id: number; count: number }>(query, JSON.stringify(collectionIds));
  // Items without a matching block are counted as items but bring no datastore, hence the 0 for
  // collections missing here.
  const sources = new Map(count(COUNT_SOURCES).map((row) => [row.id, row.count]));
  return new Map(
    count(COUNT_ITEMS).map((row) => [
      row.id,
      { itemCount: row.count, distinctSourceCount: sources.get(row.id) ?? 0 },
    ]),
  );
}
