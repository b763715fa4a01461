/*
 * Reads pages of a document and finds the place of a block in it. Without effective filters, sorts
 * or flattening, the database walks the tree and returns just the ids of the page; otherwise the
 * full id list is built first and then cut. Rows are loaded for the ids of the page alone. The
 * position lookup makes the same choice between walking and listing, so that its offsets match the
 * pages.
 */
import type { PositionResponse } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { BoundedSlicePage, DocumentPage } from "../../../../../shared/data-grid/document-page.ts";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { isInDeletion } from "./datastores-in-deletion.ts";
import { isVirtualField } from "./document-filters.ts";
import { type DocumentList, listDocumentIds } from "./document-list.ts";
import { selectTreeSorts } from "./document-order.ts";
import { loadTreeRows } from "./document-rows.ts";
import { countBlocksBefore, countDocument, type DocumentWalk, selectDocumentIds } from "./document-walk.ts";

export interface DocumentOptions {
  /**
   * Levels below the root: 0 gives the root alone.
   */
  readonly maxDepth?: number;
  readonly limit?: number;
  readonly offset?: number;
  /** Only those on bookmarks and their previews count. */
  readonly filters?: readonly UiFilter[];
  readonly maxTextLength?: number;
}

export interface BoundedSliceOptions extends DocumentOptions {
  /** Orders the siblings, or the whole list when it is flat. */
  readonly sorts?: readonly UiSort[];
  readonly flatten?: boolean;
}

/**
 * There are no filters here, so an offset fits an unfiltered list read with the same depth,
 * boundaries, sorts and flattening.
 */
export interface DocumentPositionOptions {
  readonly maxDepth?: number;
  readonly bounded?: boolean;
  readonly flatten?: boolean;
  readonly sorts?: readonly UiSort[];
}

const DEFAULT_MAX_DEPTH = 100;
const DEFAULT_LIMIT = 1000;
const EMPTY_PAGE: DocumentPage = { blocks: [], totalCount: 0, hasMore: false, nextOffset: null };
const NOT_FOUND: PositionResponse = { offset: -1, found: false };

/** A block with all that lies below it, as it is read from top to bottom. */
export function queryDocumentDescendants(
  db: QueryConnection,
  rootId: string,
  { maxDepth = DEFAULT_MAX_DEPTH, filters = [], ...page }: DocumentOptions = {},
): DocumentPage {
  // An id that isn't a number becomes NaN, which readPage answers with an empty page.
  const walk = { rootId: Number.parseInt(rootId, 10), maxDepth, isBounded: false };
  return readPage(db, { walk, filters, sorts: [], isFlat: false }, page);
}

/** A block with what lies below it, up to the next boundaries. */
export function getBoundedSlice(
  db: QueryConnection,
  targetBlockId: string,
  options: BoundedSliceOptions = {},
): BoundedSlicePage {
  const {
    maxDepth = DEFAULT_MAX_DEPTH,
    filters = [],
    sorts = [],
    flatten: isFlat = false,
    ...page
  } = options;
  const walk = { rootId: Number.parseInt(targetBlockId, 10), maxDepth, isBounded: true };
  const slice = readPage(db, { walk, filters, sorts, isFlat }, page);
  // Depth 0 belongs to the target alone, so this is null on a page that doesn't contain it.
  return { targetBlock: slice.blocks.find(({ depth }) => depth === 0) ?? null, ...slice };
}

/** The place of a block in what the other two give without filters. */
export function findBlockOffsetInDocument(
  db: QueryConnection,
  rootId: string,
  blockId: string,
  options: DocumentPositionOptions = {},
): PositionResponse {
  const { maxDepth = DEFAULT_MAX_DEPTH, bounded: isBounded = false, flatten = false, sorts = [] } = options;
  const walk = { rootId: Number.parseInt(rootId, 10), maxDepth, isBounded };
  const id = Number.parseInt(blockId, 10);
  if (Number.isNaN(walk.rootId) || Number.isNaN(id) || isInDeletion(db, walk.rootId)) return NOT_FOUND;
  // Sorts on unknown fields count as none. The offset can then be counted without listing the
  // document: a block at depth 1 whose one earlier sibling heads three blocks stands at 1 + 3 = 4.
  if (!flatten && selectTreeSorts(sorts).length === 0) {
    const offset = countBlocksBefore(db, walk, id);
    return offset === undefined ? NOT_FOUND : { offset, found: true };
  }
  const ids = listDocumentIds(db, { walk, filters: [], sorts, isFlat: flatten });
  const offset = ids.indexOf(id);
  return { offset, found: offset >= 0 };
}

function readPage(
  db: QueryConnection,
  list: DocumentList,
  {
    limit = DEFAULT_LIMIT,
    offset = 0,
    maxTextLength,
  }: Pick<DocumentOptions, "limit" | "offset" | "maxTextLength">,
): DocumentPage {
  const { rootId } = list.walk;
  if (Number.isNaN(rootId) || isInDeletion(db, rootId)) return EMPTY_PAGE;
  // Other filters are dropped before the way of reading is chosen, so a filter on content alone
  // still takes the plain path.
  const filters = list.filters.filter(({ field }) => isVirtualField(field));
  const isPlain = filters.length === 0 && !list.isFlat && selectTreeSorts(list.sorts).length === 0;
  const { ids, totalCount } = isPlain
    ? readPlainPage(db, list.walk, limit, offset)
    : cutPage(listDocumentIds(db, { ...list, filters }), limit, offset);
  // With seven blocks and a limit of 3, offset 0 gives 3 < 7 and a next offset of 3. Past the end,
  // 9 + 0 is not below 7, so there is no next page.
  const hasMore = offset + ids.length < totalCount;
  const rows = loadTreeRows(db, ids, rootId, maxTextLength);
  return {
    blocks: isPlain ? rows.map((row) => ({ ...row, total_count: totalCount })) : rows,
    totalCount,
    hasMore,
    nextOffset: hasMore ? offset + limit : null,
  };
}

function readPlainPage(db: QueryConnection, walk: DocumentWalk, limit: number, offset: number) {
  const ids = selectDocumentIds(db, walk, { limit, offset });
  // A short page ends the document, so its total is known without a count. An empty page at a
  // later offset may lie beyond the end and tells nothing about the total; at offset 0 it means
  // that there are no blocks.
  const isLastPage = ids.length < limit && (ids.length > 0 || offset === 0);
  return { ids, totalCount: isLastPage ? offset + ids.length : countDocument(db, walk) };
}

function cutPage(ids: readonly number[], limit: number, offset: number) {
  return { ids: ids.slice(offset, offset + limit), totalCount: ids.length };
}
