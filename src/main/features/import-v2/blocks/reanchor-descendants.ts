import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { type BlockAnchors, MAX_HIERARCHY_DEPTH, recordAnchorChange } from "./block-anchors.ts";
import type { WriteContext } from "./write-context.ts";

export interface MovedAnchors {
  readonly oldRootId: number | null;
  readonly oldIdPath: string;
  /** Null when the moved block became a root. */
  readonly newRootId: number | null;
}

type Descendant = BlockAnchors & { _id: number; source_uid: string; new_id_path: string };

// A block that comes up again below itself ends the walk, or a cycle would repeat everything below it.
const MEASURE_SUBTREE = `
  WITH RECURSIVE walk(_id, depth) AS (
    SELECT _id, 0 FROM block WHERE _id = :movedId
    UNION ALL
    SELECT child._id, walk.depth + 1 FROM walk JOIN block AS child ON child.container = walk._id
    WHERE walk.depth < ${MAX_HIERARCHY_DEPTH} AND (walk.depth = 0 OR walk._id <> :movedId)
  )
  SELECT max(depth) AS deepest, min(depth) FILTER (WHERE depth > 0 AND _id = :movedId) AS reappearsAt FROM walk`;

const DESCENDANTS = `
  WITH RECURSIVE walk(_id, source_uid, new_id_path) AS (
    SELECT _id, source_uid, :idPath FROM block WHERE _id = :movedId
    UNION ALL
    SELECT child._id, child.source_uid, json_insert(walk.new_id_path, '$[#]', walk.source_uid)
    FROM walk JOIN block AS child ON child.container = walk._id
  )`;

const LIST_DESCENDANTS = `${DESCENDANTS}
  SELECT block._id, block.source_uid, block.root_id, block.id_path, walk.new_id_path
  FROM walk JOIN block ON block._id = walk._id WHERE walk._id <> :movedId`;

const MOVE_DESCENDANTS = `${DESCENDANTS}
  UPDATE block SET root_id = :rootId, id_path = walk.new_id_path
  FROM walk WHERE block._id = walk._id AND walk._id <> :movedId`;

/** Gives the blocks below a moved one, whose own row is up to date, their new root and path. */
export function reanchorDescendants(context: WriteContext, row: WriteBlockRow, anchors: MovedAnchors): void {
  const movedId = row.block_primary_key;
  if (movedId === undefined) return;
  const { vault, places, journal } = context;
  const deepest = checkSubtree(context, row, movedId);
  const idPath = JSON.stringify(row.id_path);
  if (journal) {
    const before = { root_id: anchors.oldRootId, id_path: anchors.oldIdPath };
    const after = { root_id: anchors.newRootId, id_path: idPath };
    recordAnchorChange(context, { _id: movedId, source_uid: row.source_uid }, before, after);
  }
  if (deepest === 0) return;

  const rootId = anchors.newRootId ?? movedId;
  const descendants = vault.raw.prepare<unknown[], Descendant>(LIST_DESCENDANTS);
  for (const descendant of descendants.iterate({ movedId, idPath })) {
    const place = places.get(descendant.source_uid);
    if (place) places.set(descendant.source_uid, { ...place, rootId });
    if (journal) {
      const after = { root_id: rootId, id_path: descendant.new_id_path };
      recordAnchorChange(context, descendant, descendant, after);
    }
  }
  vault.run(MOVE_DESCENDANTS, { movedId, idPath, rootId });
}

/** Tells how deep the blocks below the moved one go, if they form a tree. */
function checkSubtree({ vault }: WriteContext, { source_uid }: WriteBlockRow, movedId: number): number {
  const { deepest, reappearsAt } = vault.get<{ deepest: number | null; reappearsAt: number | null }>(
    MEASURE_SUBTREE,
    { movedId },
  )!;
  const observed = `observed max relative depth ${deepest}`;
  if (reappearsAt !== null) {
    throw new Error(
      `BlockWriter re-anchor container cycle detected under block "${source_uid}" (_id=${movedId}): the moved block reappears in its own descendant walk at relative depth ${reappearsAt} (${observed}; the depth cap ${MAX_HIERARCHY_DEPTH} is RELATIVE depth below the moved block). Aborting transaction without applying any writes.`,
    );
  }
  if (deepest !== null && deepest >= MAX_HIERARCHY_DEPTH) {
    throw new Error(
      `BlockWriter re-anchor depth cap (${MAX_HIERARCHY_DEPTH}) exceeded under block "${source_uid}" (_id=${movedId}): ${observed}. The cap is RELATIVE depth below the moved block — hierarchies this deep indicate corrupt nesting. Aborting transaction without applying any writes.`,
    );
  }
  return deepest ?? 0;
}
