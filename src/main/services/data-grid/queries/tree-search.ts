import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockCondition } from "./block-filters.ts";
import { rememberWhole } from "./read-summary.ts";
import { allOf, where } from "./ui-filters.ts";

/** The blocks that pass the filters and all above them, by the block that holds them: null for the top level. */
export type FoundBlocks = ReadonlyMap<number | null, readonly number[]>;

/** With filters on entries, only what leads to such an entry counts. */
export function findWithAncestors(
  db: QueryConnection,
  filters: readonly UiFilter[],
  entryFilters: readonly UiFilter[],
): FoundBlocks {
  const key = JSON.stringify([filters, entryFilters]);
  return rememberWhole(db, key, () => readWithAncestors(db, filters, entryFilters));
}

function readWithAncestors(
  db: QueryConnection,
  filters: readonly UiFilter[],
  entryFilters: readonly UiFilter[],
): FoundBlocks {
  const isEntry = allOf([sql`block.is_entry = 1`, buildBlockCondition(db, entryFilters)]);
  const query = sql<{ _id: number; container: number | null }>`
    WITH RECURSIVE found(_id, container) AS (
      SELECT block._id, block.container FROM block ${where(buildBlockCondition(db, filters))}
      UNION SELECT block._id, block.container FROM found CROSS JOIN block ON block._id = found.container),
    entry(_id, container) AS (
      SELECT block._id, block.container FROM found CROSS JOIN block ON block._id = found._id ${where(isEntry)}
      UNION SELECT block._id, block.container FROM entry CROSS JOIN block ON block._id = entry.container)
    SELECT _id, container FROM ${sql.raw(entryFilters.length > 0 ? "entry" : "found")}`;
  const byContainer = new Map<number | null, number[]>();
  for (const { _id, container } of db.all(query.compile(db.compose))) {
    const siblings = byContainer.get(container);
    if (siblings) siblings.push(_id);
    else byContainer.set(container, [_id]);
  }
  return byContainer;
}
