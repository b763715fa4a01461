import { type BlockAnchors, MAX_HIERARCHY_DEPTH, recordAnchorChange } from "./block-anchors.ts";
import type { WriteContext } from "./write-context.ts";

type Ancestor = BlockAnchors & { _id: number; source_uid: string; depth: number };

const ANCESTRY = `
  WITH RECURSIVE walk(_id, depth) AS (
    SELECT ?, 0
    UNION ALL
    SELECT block.container, walk.depth + 1 FROM walk JOIN block ON block._id = walk._id
    WHERE block.container IS NOT NULL AND walk.depth < ${MAX_HIERARCHY_DEPTH}
  )
  SELECT block._id, block.source_uid, block.root_id, block.id_path, walk.depth
  FROM walk JOIN block ON block._id = walk._id ORDER BY walk.depth DESC`;

/** Derives a block's root and path anew from its containers, and tells whether the stored ones were wrong. */
export function repairStaleRootPointer(context: WriteContext, rowId: number): boolean {
  const ancestry = context.vault.all<Ancestor>(ANCESTRY, rowId);
  const top = ancestry[0];
  const block = ancestry.pop();
  if (!top || !block) return false;
  if (top.depth >= MAX_HIERARCHY_DEPTH) {
    throw new Error(
      `BlockWriter ancestry depth cap (${MAX_HIERARCHY_DEPTH}) exceeded while repairing stale root_id of block _id=${rowId} — container cycle suspected. Aborting transaction without applying any writes.`,
    );
  }
  const derived: BlockAnchors = {
    root_id: top === block ? null : top._id,
    id_path: JSON.stringify(ancestry.map(({ source_uid }) => source_uid)),
  };
  const wasWrong = block.root_id !== derived.root_id || block.id_path !== derived.id_path;
  if (wasWrong) recordAnchorChange(context, block, block, derived);
  const { root_id, id_path } = derived;
  context.vault.run("UPDATE block SET root_id = ?, id_path = ? WHERE _id = ?", root_id, id_path, rowId);
  return wasWrong;
}
