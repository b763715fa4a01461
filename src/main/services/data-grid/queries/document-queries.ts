import { type RawBuilder, sql } from "kysely";
import type { PositionResponse } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { BoundedSlicePage, DocumentPage } from "../../../../../shared/data-grid/document-page.ts";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { BOOKMARK_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { dateValueOf, isDateField } from "./block-dates.ts";
import { filterTreeRowsKeepingAncestors, isVirtualField, matchesVirtualFilters } from "./document-filters.ts";
import {
  buildTreeSortOrder,
  orderTreeRowsDepthFirst,
  type SiblingRow,
  selectTreeSorts,
} from "./document-order.ts";
import { attachLinkPreviewColumns, type LinkPreviewColumns } from "./document-previews.ts";
import { loadTreeRows } from "./document-rows.ts";
import {
  countBlocksBefore,
  countDocument,
  type DocumentWalk,
  defineDescendants,
  selectDocumentIds,
} from "./document-walk.ts";

export interface DocumentOptions {
  readonly maxDepth?: number;
  readonly limit?: number;
  readonly offset?: number;
  /** Only those on bookmarks and their previews count. */
  readonly filters?: readonly UiFilter[];
}

export interface BoundedSliceOptions extends DocumentOptions {
  /** Orders the siblings, or the whole list when it is flat. */
  readonly sorts?: readonly UiSort[];
  readonly flatten?: boolean;
}

export interface DocumentPositionOptions {
  readonly maxDepth?: number;
  readonly bounded?: boolean;
  readonly flatten?: boolean;
  readonly sorts?: readonly UiSort[];
}

/** A document in the form in which it is shown. */
interface DocumentList {
  readonly walk: DocumentWalk;
  readonly filters: readonly UiFilter[];
  readonly sorts: readonly UiSort[];
  readonly isFlat: boolean;
}

/** As much of a block as filters and sorts look at. */
interface SlimRow extends SiblingRow {
  readonly metadata: string | null;
}

type StoredSlimRow = SlimRow & { readonly date_fields?: string };

const IS_BOOKMARK = sql.raw(BOOKMARK_CONDITION);
const BOOKMARK_METADATA = sql`CASE
  WHEN descendants._id IN (SELECT _id FROM block INDEXED BY idx_block_bookmark WHERE ${IS_BOOKMARK})
  THEN (SELECT metadata FROM block AS bookmark WHERE bookmark._id = descendants._id) END`;
const NO_BOOKMARK: LinkPreviewColumns = {
  bookmark_url: null,
  link_preview_status: null,
  link_preview_fetched_at: null,
  link_preview_expires_at: null,
  link_preview_has_image: 0,
  link_preview_has_favicon: 0,
};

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
  if (Number.isNaN(walk.rootId) || Number.isNaN(id)) return NOT_FOUND;
  if (!flatten && selectTreeSorts(sorts).length === 0) {
    const offset = countBlocksBefore(db, walk, id);
    return offset === undefined ? NOT_FOUND : { offset, found: true };
  }
  const ids = listIds(db, { walk, filters: [], sorts, isFlat: flatten });
  const offset = ids.indexOf(id);
  return { offset, found: offset >= 0 };
}

function readPage(
  db: QueryConnection,
  list: DocumentList,
  { limit = DEFAULT_LIMIT, offset = 0 }: Pick<DocumentOptions, "limit" | "offset">,
): DocumentPage {
  const { rootId } = list.walk;
  if (Number.isNaN(rootId)) return EMPTY_PAGE;
  const filters = list.filters.filter(({ field }) => isVirtualField(field));
  const isPlain = filters.length === 0 && !list.isFlat && selectTreeSorts(list.sorts).length === 0;
  const { ids, totalCount } = isPlain
    ? readPlainPage(db, list.walk, limit, offset)
    : cutPage(listIds(db, { ...list, filters }), limit, offset);
  const hasMore = offset + ids.length < totalCount;
  const rows = loadTreeRows(db, ids, rootId);
  return {
    blocks: isPlain ? rows.map((row) => ({ ...row, total_count: totalCount })) : rows,
    totalCount,
    hasMore,
    nextOffset: hasMore ? offset + limit : null,
  };
}

function readPlainPage(db: QueryConnection, walk: DocumentWalk, limit: number, offset: number) {
  const ids = selectDocumentIds(db, walk, { limit, offset });
  const isLastPage = ids.length < limit && (ids.length > 0 || offset === 0);
  return { ids, totalCount: isLastPage ? offset + ids.length : countDocument(db, walk) };
}

function cutPage(ids: readonly number[], limit: number, offset: number) {
  return { ids: ids.slice(offset, offset + limit), totalCount: ids.length };
}

/** All blocks of the list, in its order. */
function listIds(db: QueryConnection, list: DocumentList): number[] {
  const { walk, filters, sorts, isFlat } = list;
  const slimRows = loadSlimRows(db, list);
  const rows = filters.length > 0 ? filterRows(attachLinkPreviewColumns(db, slimRows), list) : slimRows;
  const ordered = isFlat ? rows : orderTreeRowsDepthFirst(rows, walk.rootId, sorts);
  return ordered.map(({ _id }) => _id);
}

function filterRows<Row extends SlimRow & LinkPreviewColumns>(
  rows: readonly Row[],
  { walk, filters, isFlat }: DocumentList,
): readonly Row[] {
  return isFlat
    ? rows.filter((row) => matchesVirtualFilters(row, filters))
    : filterTreeRowsKeepingAncestors(rows, filters, walk.rootId);
}

function loadSlimRows(db: QueryConnection, { walk, filters, sorts, isFlat }: DocumentList): SlimRow[] {
  const isFiltered = filters.length > 0;
  const areBookmarksEnough = isFiltered && !matchesVirtualFilters(NO_BOOKMARK, filters);
  const childCondition = sql`child._id IN (SELECT _id FROM bookmark_lines)`;
  // SQLite passes over the join where nothing needs it.
  const query = sql<StoredSlimRow>`WITH RECURSIVE
    ${areBookmarksEnough ? sql`${defineBookmarkLines(walk)},` : sql``}
    ${defineDescendants(walk, areBookmarksEnough ? { childCondition } : {})}
    SELECT descendants._id, descendants.container, descendants.sequence,
      ${isFiltered ? BOOKMARK_METADATA : null} AS metadata ${isFlat ? sql`` : selectSortValues(sorts)}
    FROM descendants LEFT JOIN block ON block._id = descendants._id
    ${isFlat ? sql`ORDER BY ${sql.join(buildTreeSortOrder(sorts))}` : sql``}`;
  const rows = db.all(query.compile(db.compose));
  return rows.map((row) => (row.date_fields ? { ...row, date_fields: JSON.parse(row.date_fields) } : row));
}

/** The bookmarks of the document's datastore, and all that leads to them. */
function defineBookmarkLines({ rootId }: DocumentWalk): RawBuilder<unknown> {
  return sql`bookmark_lines (_id, container) AS (
    SELECT _id, container FROM block INDEXED BY idx_block_bookmark
    WHERE ${IS_BOOKMARK} AND datastore = (SELECT datastore FROM block WHERE _id = ${rootId})
    UNION
    SELECT block._id, block.container FROM bookmark_lines JOIN block ON block._id = bookmark_lines.container)`;
}

/** What the comparison of siblings reads. */
function selectSortValues(sorts: readonly UiSort[]): RawBuilder<unknown> {
  const fields = selectTreeSorts(sorts).map(({ field }) => field);
  const dates = fields.filter(isDateField).map((field) => sql`${field}, ${dateValueOf(field)}`);
  const columns = fields.filter((field) => !isDateField(field)).map((field) => sql.ref(`block.${field}`));
  const dateFields = sql`json_object(${sql.join(dates)}) AS date_fields`;
  return sql.join([sql``, ...columns, ...(dates.length > 0 ? [dateFields] : [])]);
}
