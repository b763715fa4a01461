import { existsSync } from "node:fs";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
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

const SELECT_PAGE = `${RESURRECTED} AND source_uid > ? ORDER BY source_uid LIMIT ${PAGE_ROWS}`;
const RESTORE = `
  INSERT OR IGNORE INTO tag_item_block (tag_id, block_id, added_at, source, metadata)
  SELECT stone.tag_id, block._id, stone.added_at, stone.source, stone.metadata
  FROM json_each(?) AS uid
  CROSS JOIN block_tag_tombstone AS stone ON stone.datastore_id = ? AND stone.block_source_uid = uid.value
  CROSS JOIN block ON block.source_uid = stone.block_source_uid AND block.datastore = stone.datastore_id`;
// What the user takes off a block from now on must not come back with a later rewind.
const FORGET = `
  DELETE FROM block_tag_tombstone
  WHERE datastore_id = ? AND block_source_uid IN (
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
    const restoredTagCount = restorePages(liveDb, datastoreId);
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
