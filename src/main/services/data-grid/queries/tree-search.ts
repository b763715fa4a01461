import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockCondition } from "./block-filters.ts";
import { rememberWhole } from "./read-summary.ts";
import type { TreeFilters } from "./tree-filters.ts";
import { allOf, type MaybeCondition, where } from "./ui-filters.ts";

interface PlacedBlock {
  readonly _id: number;
  readonly container: number | null;
}

/** By the block that holds them: null for the top level. */
type ByContainer<Value> = ReadonlyMap<number | null, Value>;

/** The blocks in sight that pass the filters, and all above them. */
export interface FoundBlocks {
  /** In their own order. */
  readonly children: ByContainer<readonly number[]>;
  /** Of all that lies in a block, however deep, how many don't merely lead to others. */
  readonly counts: ByContainer<number>;
}

/** With filters on entries, only what leads to such an entry counts. */
export function findWithAncestors(
  db: QueryConnection,
  filters: TreeFilters,
  isInSight: MaybeCondition,
): FoundBlocks {
  return rememberWhole(db, JSON.stringify(filters), () => {
    const blocks = readWithAncestors(db, filters, isInSight);
    const children = new Map<number | null, number[]>();
    for (const { _id, container } of blocks) {
      const siblings = children.get(container);
      if (siblings) siblings.push(_id);
      else children.set(container, [_id]);
    }
    return { children, counts: countFound(blocks, children) };
  });
}

/** Siblings come in their own order. Each row is read once: it takes more time than all else. */
function readWithAncestors(
  db: QueryConnection,
  { scope, search, foundEntry }: TreeFilters,
  isInSight: MaybeCondition,
): readonly PlacedBlock[] {
  const isFound = buildBlockCondition(db, [...scope, ...search]);
  const isEntry = allOf([sql`block.is_entry = 1`, buildBlockCondition(db, foundEntry)]);
  // They bear other names than the block's own columns, which the conditions name.
  const columns = sql`id, parent, source, place, isShown`;
  const values = sql`block._id, block.container, block.datastore, block.sequence, ${isInSight ?? sql`1`}`;
  const shown = sql.raw(foundEntry.length > 0 ? "entry" : "found");
  const query = sql<PlacedBlock>`
    WITH RECURSIVE found(${columns}) AS (
      SELECT ${values} FROM block ${where(isFound)}
      UNION SELECT ${values} FROM found CROSS JOIN block ON block._id = found.parent),
    entry(${columns}) AS (
      SELECT ${values} FROM found CROSS JOIN block ON block._id = found.id ${where(isEntry)}
      UNION SELECT ${values} FROM entry CROSS JOIN block ON block._id = entry.parent)
    SELECT id AS _id, parent AS container FROM ${shown} WHERE isShown ORDER BY source, place, id`;
  return db.all(query.compile(db.compose));
}

function countFound(
  blocks: readonly PlacedBlock[],
  children: FoundBlocks["children"],
): FoundBlocks["counts"] {
  const containers = new Map(
    blocks.filter(({ _id }) => children.has(_id)).map(({ _id, container }) => [_id, container]),
  );
  const counts = new Map<number | null, number>();
  for (const { _id, container } of blocks) {
    if (children.has(_id)) continue;
    for (let above: number | null | undefined = container; above !== undefined; ) {
      counts.set(above, (counts.get(above) ?? 0) + 1);
      above = above === null ? undefined : containers.get(above);
    }
  }
  return counts;
}
