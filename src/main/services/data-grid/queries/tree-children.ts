/*
 * Reads one page of the children of several parents as a single continuous list. The request is
 * first reduced to valid parents, then one sibling finder turns them into families, and the page
 * is cut across these families as ids with sort paths. Only the ids on the page are loaded as full
 * blocks and given their tree members and folder covers. The same finder also supplies the counts
 * of found entries and tells which blocks can be opened.
 */
import { type RawBuilder, sql } from "kysely";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type {
  StoredCoverImage,
  TreeScope,
  UiTreeBlock,
} from "../../../../../shared/data-grid/ui-tree-block.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockOrder } from "./block-sorts.ts";
import { loadBlocks } from "./load-blocks.ts";
import { readIdsAround } from "./read-ids-around.ts";
import { readSortedIds, type SortedBlocks } from "./read-sorted-ids.ts";
import { toUiBlocks } from "./to-ui-blocks.ts";
import { withFolderCovers } from "./tree-covers.ts";
import { completeTreeSorts } from "./tree-order.ts";
import { readTreeParents } from "./tree-parents.ts";
import { countSiblings, SiblingFinder, type Siblings } from "./tree-siblings.ts";
import { where } from "./ui-filters.ts";

const DEFAULT_LIMIT = 100;
const MAX_LIMIT = 500;
/**
 * Both parts of a sort path are padded to this width.
 */
const SORT_PATH_DIGITS = 10;

type StoredTreeBlock = UiTreeBlock<StoredCoverImage>;

interface PlacedBlock {
  readonly id: number;
  readonly sortPath: string;
}

interface Page {
  readonly limit: number;
  readonly offset: number;
}

interface TreeChildren extends UiQueryResult<StoredTreeBlock> {
  readonly foundCount?: number;
}

/** One page of the children of some blocks. The next cursor is the offset of the next page. */
export function executeBlocksTreeChildrenUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
  scope: TreeScope,
): TreeChildren {
  const page = { limit: toTreePageSize(pagination.limit), offset: Math.max(pagination.offset ?? 0, 0) };
  const parents = readTreeParents(scope);
  if (!parents) return { rows: [], total: 0, hasMore: false };
  const finder = new SiblingFinder(db, filters);
  const { placed, total } = selectPage(db, finder.find(parents), sorts, page);
  // An offset past the end also ends here and reports a total of 0, whatever was counted.
  if (placed.length === 0) return { rows: [], total: 0, hasMore: false };
  // Counts the ids selected, not the rows returned: a damaged block is left out of the rows but
  // must still move the cursor on.
  const next = page.offset + placed.length;
  const hasMore = next < total;
  const rows = withFolderCovers(db, loadTreeBlocks(db, placed, finder));
  const foundCount = parents.includeRoots ? finder.countFound(null) : undefined;
  return {
    rows,
    total,
    hasMore,
    ...(hasMore && { nextCursor: String(next) }),
    ...(foundCount !== undefined && { foundCount }),
  };
}

export function toTreePageSize(limit: number | undefined): number {
  // A limit of 0 or less becomes 1, and one above the maximum is cut to 500.
  return Math.min(Math.max(limit ?? DEFAULT_LIMIT, 1), MAX_LIMIT);
}

/** The children of one parent follow those of another, so that a page can hold several parents' children. */
function selectPage(
  db: QueryConnection,
  families: readonly Siblings[],
  sorts: readonly UiSort[],
  { limit, offset }: Page,
): { placed: PlacedBlock[]; total: number } {
  const placed: PlacedBlock[] = [];
  let total = 0;
  for (const siblings of families) {
    const count = countSiblings(db, siblings);
    // The total so far is where this family starts in the whole list. With two families of 3,
    // offset 2 and limit 2, the first gives places 2 to 3 and the second, starting at 3, gives 0
    // to 1.
    const from = Math.max(offset - total, 0);
    const to = Math.min(offset + limit - total, count);
    const page = { limit: to - from, offset: from };
    if (from < to) placed.push(...selectSiblings(db, siblings, sorts, count, page));
    // Families after the page are still counted, since the total covers them all.
    total += count;
  }
  return { placed, total };
}

function selectSiblings(
  db: QueryConnection,
  { source, condition, order, parentRank, ids: found }: Siblings,
  sorts: readonly UiSort[],
  count: number,
  page: Page,
): PlacedBlock[] {
  const blocks = { source, condition, sorts: completeTreeSorts(sorts, order) };
  // Holds when the request adds nothing to the order the siblings have anyway; the cheaper ways of
  // reading below are correct only then.
  const isOwnOrder = blocks.sorts.every(
    ({ field, direction }, index) => field === order[index] && direction === "asc",
  );
  const inOwnOrder = () =>
    found?.slice(page.offset, page.offset + page.limit) ?? readInOwnOrder(db, blocks, page);
  const ids = isOwnOrder ? inOwnOrder() : readSortedIds(db, blocks, count, page);
  return ids.map((id, index) => ({
    id,
    sortPath: [parentRank, page.offset + index].map(toSortable).join("."),
  }));
}

/** An index leads to the page. */
function readInOwnOrder(
  db: QueryConnection,
  { source, condition, sorts }: SortedBlocks,
  page: Page,
): number[] {
  const select = (range: RawBuilder<unknown>) =>
    sql<{ _id: number }>`SELECT _id FROM ${source} ${where(condition)}
      ORDER BY ${sql.join(buildBlockOrder(sorts))} ${range}`;
  return readIdsAround(db, select, page);
}

function toSortable(place: number): string {
  // Without the zeros, "10" would sort before "9" when paths are compared as text.
  return String(place).padStart(SORT_PATH_DIGITS, "0");
}

function loadTreeBlocks(
  db: QueryConnection,
  placed: readonly PlacedBlock[],
  finder: SiblingFinder,
): StoredTreeBlock[] {
  const ids = placed.map(({ id }) => id);
  // Keyed by id because blocks can drop out on the way, after which an index would point to the
  // wrong path.
  const sortPaths = new Map(placed.map(({ id, sortPath }) => [id, sortPath]));
  const parents = finder.findParents(ids);
  return toUiBlocks(db, loadBlocks(db, ids)).map((block) => {
    const treeFoundCount = finder.countFound(block._id);
    return {
      ...block,
      depth: 0,
      treeDepth: 0,
      treeOriginalDepth: 0,
      treeParentId: block.container,
      treeSortPath: sortPaths.get(block._id)!,
      treeHasChildren: parents.has(block._id),
      ...(treeFoundCount !== undefined && { treeFoundCount }),
    };
  });
}
