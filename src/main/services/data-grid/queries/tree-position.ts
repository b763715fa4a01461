/*
 * Tells at which offset a block stands in the list that the children of several parents form one
 * after another, and where its page begins. `SiblingFinder` gives the families in the order of the
 * parents. The block is placed within its own family, and the sizes of the families before it are
 * added.
 */
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { TreeScope, TreeScopePosition } from "../../../../../shared/data-grid/ui-tree-block.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findPositionAmong } from "./block-positions.ts";
import { toTreePageSize } from "./tree-children.ts";
import { completeTreeSorts } from "./tree-order.ts";
import { readBlockId, readTreeParents, type TreeParents } from "./tree-parents.ts";
import { countSiblings, SiblingFinder } from "./tree-siblings.ts";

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
  // Rounds down to the start of a page: offset 23 with a page size of 10 gives 23 - 3 = 20.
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
  // A missing row leaves `undefined`, which matches no family, since the top level has null; the
  // index is then -1 and `siblings` undefined.
  const own = families.findIndex(({ container }) => container === target?.container);
  const siblings = families[own];
  if (!siblings) return undefined;
  const { source, condition, order } = siblings;
  const among = { source, condition, search: condition };
  // The family may be there although the filters drop the block itself, hence the second check.
  const { found, offset } = findPositionAmong(db, among, id, completeTreeSorts(sorts, order));
  if (!found) return undefined;
  // Families of 4 and 3 rows before it and an offset of 2 in its own give 9.
  return families.slice(0, own).reduce((sum, others) => sum + countSiblings(db, others), offset);
}
