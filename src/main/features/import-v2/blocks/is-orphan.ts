import type { WriteBlockRow } from "../framework/write-block-row.ts";

/**
 * Blocks that no root leads to, since an ancestor is missing or they hang on each other in a circle, all come on the
 * first level and without a path, though each names a parent.
 */
export function isOrphan({ level, container }: WriteBlockRow): boolean {
  return level === 1 && container !== null;
}
