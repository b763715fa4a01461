import { sql } from "kysely";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { TreeScope, TreeScopePosition } from "../../../../../shared/data-grid/ui-tree-block.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { toTreePageSize } from "./tree-children.ts";
import { buildTreeOrder } from "./tree-order.ts";
import { readBlockId, readTreeParents, type TreeParents } from "./tree-parents.ts";
import { countSiblings, SiblingFinder, type Siblings } from "./tree-siblings.ts";
import { allOf, type SqlCondition, where } from "./ui-filters.ts";

export interface TreePositionRequest extends TreeScope {
  readonly targetId: unknown;
  readonly pageSize?: number | undefined;
}

/** Where a block stands among the rows that the same scope, filters and sorts give. */
export function findBlocksTreeScopePosition(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  { targetId, ...request }: TreePositionRequest,
): TreeScopePosition {
  const pageSize = toTreePageSize(request.pageSize);
  const offset = findOffset(db, filters, sorts, readBlockId(targetId), readTreeParents(request));
  if (offset === undefined) return { found: false, offset: -1, pageStartOffset: 0, pageSize };
  return { found: true, offset, pageStartOffset: offset - (offset % pageSize), pageSize };
}

function findOffset(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  id: number | undefined,
  parents: TreeParents | undefined,
): number | undefined {
  if (id === undefined || !parents) return undefined;
  const families = new SiblingFinder(db, filters).find(parents);
  const target = db.get<{ container: number | null }>("SELECT container FROM block WHERE _id = ?", id);
  const own = families.findIndex(({ container }) => container === target?.container);
  const siblings = families[own];
  const before = siblings && countBefore(db, siblings, sorts, id);
  if (before === undefined) return undefined;
  return families.slice(0, own).reduce((sum, others) => sum + countSiblings(db, others), before);
}

/** Counts for each key the siblings that stand before the block by this key and equal it in those before. */
function countBefore(
  db: QueryConnection,
  siblings: Siblings,
  sorts: readonly UiSort[],
  id: number,
): number | undefined {
  const keys = buildTreeOrder(sorts, siblings.order);
  const values = keys.map(({ value }, index) => sql`${value} AS ${sql.ref(`key${index}`)}`);
  const query = sql<Record<string, unknown>>`SELECT ${sql.join(values)} FROM block NOT INDEXED
    ${where(allOf([sql`_id = ${id}`, siblings.condition]))}`;
  const row = db.get(query.compile(db.compose));
  if (!row) return undefined;
  const equalSoFar: SqlCondition[] = [];
  let count = 0;
  for (const [index, { value, isDescending }] of keys.entries()) {
    const own = row[`key${index}`];
    const isBefore = sql<boolean>`${value} ${isDescending ? sql`>` : sql`<`} ${own}`;
    count += countSiblings(db, {
      ...siblings,
      condition: allOf([siblings.condition, ...equalSoFar, isBefore]),
    });
    equalSoFar.push(sql`${value} = ${own}`);
  }
  return count;
}
