/*
 * Settles from which datastore each block comes that is put into a collection. Where a block names
 * its source, that is only checked against the existing datastores; for the others chooseSources
 * asks the collection's own items first and the block table second. The result has one entry for
 * each block in the order given, and must keep it, because putItems turns the index into the
 * position.
 */
import type { NamedBlock } from "../../../../../shared/collections/collection-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** What is written of a block that is put into a collection. */
interface PutBlock {
  readonly uid: string;
  readonly datastoreId: number | null;
  /** Its source has been deleted. */
  readonly isGone: boolean;
}

/**
 * In SQLite, CROSS JOIN fixes the order of the loops: blocks are looked up for each wanted id,
 * instead of ids for each block. An id whose blocks are all in datastores being deleted gives no
 * row.
 */
const SOURCES = `
  SELECT wanted.value AS uid, min(block.datastore) AS oldest, max(block.datastore) AS newest
  FROM json_each(?) AS wanted CROSS JOIN block ON block.source_uid = wanted.value
  WHERE block.datastore NOT IN (SELECT _id FROM datastore WHERE status = 'deleting') GROUP BY wanted.value`;

export function findSourcesOfBlocks(
  vault: QueryConnection,
  collectionId: number,
  blocks: readonly NamedBlock[],
): PutBlock[] {
  const datastores = new Set(vault.all<{ _id: number }>("SELECT _id FROM datastore").map(({ _id }) => _id));
  const unnamed = blocks.filter((block) => !namesSource(block)).map(uidOf);
  const chosen = unnamed.length > 0 ? chooseSources(vault, collectionId, unnamed) : new Map();
  return blocks.map((block) => {
    const uid = uidOf(block);
    // Where no source was found the item is still live, with a null datastore; IS_BLOCK_OF_ITEM
    // then matches it by its id alone.
    if (!namesSource(block)) return { uid, datastoreId: chosen.get(uid) ?? null, isGone: false };
    const isGone = block.datastoreId === null || !datastores.has(block.datastoreId);
    return { uid, datastoreId: isGone ? null : block.datastoreId, isGone };
  });
}

/**
 * Each item of the collection stays with its source. One that had vanished means the newest block of its id, a new one the
 * oldest.
 */
function chooseSources(
  vault: QueryConnection,
  collectionId: number,
  uids: readonly string[],
): Map<string, number | null> {
  const sql = `
    SELECT block_source_uid AS uid, state = 'live' AS isLive, datastore_id AS datastoreId
    FROM vault_collection_item
    WHERE collection_id = ? AND block_source_uid IN (SELECT value FROM json_each(?))`;
  const items = vault.all<{ uid: string; isLive: number; datastoreId: number | null }>(
    sql,
    collectionId,
    JSON.stringify(uids),
  );
  // A live item is entered even if its datastore is null. Being in the map is what keeps it out of
  // the lookup below, so its source isn't chosen anew.
  const live = new Map(
    items.filter(({ isLive }) => isLive).map(({ uid, datastoreId }) => [uid, datastoreId]),
  );
  const vanished = new Set(items.filter(({ isLive }) => !isLive).map(({ uid }) => uid));
  const others = JSON.stringify(uids.filter((uid) => !live.has(uid)));
  for (const { uid, oldest, newest } of vault.all<{ uid: string; oldest: number; newest: number }>(
    SOURCES,
    others,
  )) {
    // Age is judged by datastore id: with blocks in 3 and 7, a vanished item gets 7 and one new to
    // the collection gets 3.
    live.set(uid, vanished.has(uid) ? newest : oldest);
  }
  return live;
}

export const uidOf = (block: NamedBlock): string =>
  typeof block === "string" ? block : block.blockSourceUid;

/**
 * Null counts as naming a source, one that is gone; only a plain string or a missing datastoreId
 * leaves the choice to chooseSources.
 */
const namesSource = (
  block: NamedBlock,
): block is { readonly blockSourceUid: string; readonly datastoreId: number | null } =>
  typeof block !== "string" && block.datastoreId !== undefined;
