import { isNoticeable } from "../blocks/is-noticeable.ts";
import type { TempDatabase } from "../framework/temp-database.ts";

/** Holds for a modified block of `diff` that is `new` now, once `defineNoticeable` was called. */
export const IS_NOTICEABLE = "is_noticeable(diff.changes, new.is_boundary, new.is_entry) IS NOT NULL";

const COUNT_NOTICEABLE = `
  SELECT COUNT(*) AS blocks, COALESCE(SUM(new.container IS NULL), 0) AS roots
  FROM diff_result AS diff CROSS JOIN new_state AS new ON new.source_uid = diff.source_uid
  WHERE diff.diff_type = 'modified' AND ${IS_NOTICEABLE}`;

export function defineNoticeable(tempDb: TempDatabase): void {
  tempDb.defineFunction("is_noticeable", (changes = "", isBoundary, isEntry) => {
    const flags = { is_boundary: isBoundary === "1", is_entry: isEntry === "1" };
    return isNoticeable({ changes: JSON.parse(changes), ...flags }) ? "yes" : null;
  });
}

/** Of the modified blocks, those that people hear of. */
export function countNoticeableChanges(tempDb: TempDatabase): {
  readonly blocks: number;
  readonly roots: number;
} {
  defineNoticeable(tempDb);
  return tempDb.get(COUNT_NOTICEABLE)!;
}
