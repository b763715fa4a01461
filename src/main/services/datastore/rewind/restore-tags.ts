import { existsSync } from "node:fs";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { FORMER_BLOCKS } from "../../../features/import-v2/blocks/delete-block.ts";
import type { DerivedStateClearPlan } from "./rewind-marker.ts";

export interface TagsToRestore {
  readonly plan: DerivedStateClearPlan | null;
  readonly datastoreId: number;
  readonly liveDb: QueryConnection;
}

export interface RestoredTags {
  readonly restoredTagCount: number;
  /** Tags of blocks that are gone. */
  readonly orphanedTagCount: number;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-tag-restore");

const PAGE_ROWS = 500;
const RESURRECTED = "SELECT source_uid FROM rewind_sidecar.diff_result WHERE diff_type = 'added'";

const FIND_RETURNED = `
  json_each(stone.metadata, '${FORMER_BLOCKS}') AS former
  CROSS JOIN block ON block._id = former.value AND block.datastore = stone.datastore_id`;
const RESTORE_BY_NUMBER = `
  INSERT OR IGNORE INTO tag_item_block (tag_id, block_id, added_at, source, metadata)
  SELECT stone.tag_id, block._id, stone.added_at, stone.source,
    nullif(json_remove(stone.metadata, '${FORMER_BLOCKS}'), '{}')
  FROM block_tag_tombstone AS stone CROSS JOIN ${FIND_RETURNED} WHERE stone.datastore_id = ?`;
const FORGET_BY_NUMBER = [
  `UPDATE block_tag_tombstone AS stone SET metadata = json_set(metadata, '${FORMER_BLOCKS}', (
     SELECT json_group_array(value) FROM json_each(stone.metadata, '${FORMER_BLOCKS}')
     WHERE value NOT IN (SELECT block._id FROM ${FIND_RETURNED})))
   WHERE datastore_id = ? AND EXISTS (SELECT 1 FROM ${FIND_RETURNED})`,
  `DELETE FROM block_tag_tombstone WHERE datastore_id = ? AND json_array_length(metadata, '${FORMER_BLOCKS}') = 0`,
];

const SELECT_PAGE = `${RESURRECTED} AND source_uid > ? ORDER BY source_uid LIMIT ${PAGE_ROWS}`;
const RESTORE = `
  INSERT OR IGNORE INTO tag_item_block (tag_id, block_id, added_at, source, metadata)
  SELECT stone.tag_id, block._id, stone.added_at, stone.source, stone.metadata
  FROM json_each(?) AS uid
  CROSS JOIN block_tag_tombstone AS stone ON stone.datastore_id = ? AND stone.block_source_uid = uid.value
    AND stone.metadata ->> '${FORMER_BLOCKS}' IS NULL
  CROSS JOIN block ON block.source_uid = stone.block_source_uid AND block.datastore = stone.datastore_id`;
// What the user takes off a block from now on must not come back with a later rewind.
const FORGET = `
  DELETE FROM block_tag_tombstone
  WHERE datastore_id = ? AND metadata ->> '${FORMER_BLOCKS}' IS NULL AND block_source_uid IN (
    SELECT uid.value FROM json_each(?) AS uid
    CROSS JOIN block ON block.source_uid = uid.value AND block.datastore = datastore_id
  )`;
const COUNT_ORPHANED = `
  SELECT COUNT(*) AS count FROM rewind_sidecar.removed_source_uids AS removed
  CROSS JOIN block_tag_tombstone AS stone
    ON stone.datastore_id = ? AND stone.block_source_uid = removed.source_uid
  WHERE removed.source_uid NOT IN (${RESURRECTED})`;

/** Gives blocks that have come back the tags that they had when they were deleted. */
export function restoreRewindTagOverlays({ plan, datastoreId, liveDb }: TagsToRestore): RestoredTags {
  if (!plan) return { restoredTagCount: 0, orphanedTagCount: 0 };
  const { reaugmentTempDbPath, removedBlockCount } = plan;
  if (!existsSync(reaugmentTempDbPath)) {
    log.warn(
      "[rewind-tag-restore] Resurrected-set sidecar is gone (>24h TTL swept?); skipping tag restore. " +
        "Resurrected blocks keep fresh _ids with no restored tags.",
      { datastoreId, reaugmentTempDbPath },
    );
    return { restoredTagCount: 0, orphanedTagCount: 0 };
  }
  liveDb.run("ATTACH DATABASE ? AS rewind_sidecar", reaugmentTempDbPath);
  try {
    const restoredTagCount = restoreByNumber(liveDb, datastoreId) + restorePages(liveDb, datastoreId);
    const orphanedTagCount = liveDb.get<{ count: number }>(COUNT_ORPHANED, datastoreId)!.count;
    log.info("[rewind-tag-restore] Restored resurrected-block tag overlays", {
      datastoreId,
      removedBlockCount,
      restoredTagCount,
      orphanedTagCount,
    });
    return { restoredTagCount, orphanedTagCount };
  } finally {
    liveDb.run("DETACH DATABASE rewind_sidecar");
  }
}

function restoreByNumber(liveDb: QueryConnection, datastoreId: number): number {
  return liveDb.transaction(() => {
    const { changes } = liveDb.run(RESTORE_BY_NUMBER, datastoreId);
    for (const sql of FORGET_BY_NUMBER) liveDb.run(sql, datastoreId);
    return changes;
  });
}

/** Of vaults whose tags were kept by an earlier version, or taken over from another database. */
function restorePages(liveDb: QueryConnection, datastoreId: number): number {
  let restored = 0;
  for (let last = ""; ; ) {
    const uids = liveDb.all<{ source_uid: string }>(SELECT_PAGE, last).map(({ source_uid }) => source_uid);
    if (uids.length === 0) return restored;
    last = uids.at(-1)!;
    const page = JSON.stringify(uids);
    restored += liveDb.transaction(() => {
      const { changes } = liveDb.run(RESTORE, page, datastoreId);
      liveDb.run(FORGET, datastoreId, page);
      return changes;
    });
    if (uids.length < PAGE_ROWS) return restored;
  }
}
