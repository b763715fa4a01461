import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";

export const UNREAD_KEPT = "UNREAD_KEPT";

const SELECT_REPORTED = `
  SELECT source_uid FROM unread WHERE NOT is_beginning AND is_unchanged = ?
  UNION
  SELECT old.source_uid FROM previous_state AS old
  WHERE (old.container IS NULL OR old.container = ?)
    AND NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid)
    AND EXISTS (
      SELECT 1 FROM unread
      WHERE is_beginning AND is_unchanged = ? AND substr(old.source_uid, 1, length(unread.source_uid)) = unread.source_uid
    )`;

/** Takes over, as the vault has them, the blocks of which the importer said that it has not read them this time. */
export function keepUnreadBlocks(context: PipelineContext, regionScope?: RegionScope): void {
  const { tempDb } = context;
  if (!tempDb.get("SELECT 1 FROM unread LIMIT 1")) return;
  // What lies at the top of a region are the children of its root.
  const regionRoot =
    regionScope &&
    tempDb.get<{ source_uid: string }>(
      "SELECT source_uid FROM previous_state WHERE block_primary_key = ?",
      regionScope.rootId,
    );
  const keep = (isUnchanged: 0 | 1) =>
    takeOverBlocks(tempDb, SELECT_REPORTED, isUnchanged, regionRoot?.source_uid ?? null, isUnchanged);
  keep(1);
  tellOfKept(context, keep(0));
}

export function tellOfKept(context: PipelineContext, count: number): void {
  if (count === 0) return;
  const blocks = count === 1 ? "1 block was" : `${count} blocks were`;
  context.pushWarning({
    stage: "diff",
    code: UNREAD_KEPT,
    message: `${blocks} kept as before, since the source could not be read there`,
    details: { count },
  });
}
