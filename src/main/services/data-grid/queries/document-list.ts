/*
 * Finds the ids of a document's blocks in the order in which they are shown. One recursive query
 * loads slim rows, with no more columns than the filters and sorts need. Filters then run in
 * memory on link preview columns that are attached to these rows. A flat list is sorted by SQLite,
 * whereas a tree is put in order afterwards, siblings by the sorts and children below their
 * container.
 */
import { type RawBuilder, sql } from "kysely";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { BOOKMARK_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { dateValueOf, isDateField } from "./block-dates.ts";
import { filterTreeRowsKeepingAncestors, matchesVirtualFilters } from "./document-filters.ts";
import {
  buildTreeSortOrder,
  orderTreeRowsDepthFirst,
  type SiblingRow,
  selectTreeSorts,
} from "./document-order.ts";
import { attachLinkPreviewColumns, type LinkPreviewColumns } from "./document-previews.ts";
import { type DocumentWalk, defineDescendants } from "./document-walk.ts";

/** A document in the form in which it is shown. */
export interface DocumentList {
  readonly walk: DocumentWalk;
  /** On bookmarks and their previews only. */
  readonly filters: readonly UiFilter[];
  readonly sorts: readonly UiSort[];
  readonly isFlat: boolean;
}

/** As much of a block as filters and sorts look at. */
interface SlimRow extends SiblingRow {
  readonly metadata: string | null;
}

/**
 * SQLite returns the dates as JSON text, which has to be parsed before siblings are compared.
 */
type StoredSlimRow = SlimRow & { readonly date_fields?: string };

const IS_BOOKMARK = sql.raw(BOOKMARK_CONDITION);
/**
 * Fetches the metadata of bookmarks and leaves NULL for other blocks, whose metadata the filters
 * don't look at.
 */
const BOOKMARK_METADATA = sql`CASE
  WHEN descendants._id IN (SELECT _id FROM block INDEXED BY idx_block_bookmark WHERE ${IS_BOOKMARK})
  THEN (SELECT metadata FROM block AS bookmark WHERE bookmark._id = descendants._id) END`;
/**
 * Stands for any block that isn't a bookmark, to try the filters on.
 */
const NO_BOOKMARK: LinkPreviewColumns = {
  bookmark_url: null,
  link_preview_status: null,
  link_preview_fetched_at: null,
  link_preview_expires_at: null,
  link_preview_has_image: 0,
  link_preview_has_favicon: 0,
};

/** All blocks of a document, in the order in which it is shown. */
export function listDocumentIds(db: QueryConnection, list: DocumentList): number[] {
  const { walk, filters, sorts, isFlat } = list;
  const slimRows = loadSlimRows(db, list);
  // Previews are looked up only if there are filters, as the order doesn't depend on them.
  const rows = filters.length > 0 ? filterRows(attachLinkPreviewColumns(db, slimRows), list) : slimRows;
  // Flat rows come sorted from the query, and filtering keeps their order.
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
  // If a block without a bookmark fails the filters, just bookmarks can match, and the walk may
  // keep to the lines that lead to them. "bookmarkUrl contains x" allows this; "bookmarkUrl
  // isNull" matches ordinary blocks and needs the whole document.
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
  // UNION drops rows that are already there, so a container shared by many bookmarks is followed
  // once, and containers in a circle come to an end. Lines of other documents in the datastore are
  // included, but the walk from the root doesn't reach them.
  return sql`bookmark_lines (_id, container) AS (
    SELECT _id, container FROM block INDEXED BY idx_block_bookmark
    WHERE ${IS_BOOKMARK} AND datastore = (SELECT datastore FROM block WHERE _id = ${rootId})
    UNION
    SELECT block._id, block.container FROM bookmark_lines JOIN block ON block._id = bookmark_lines.container)`;
}

/** What the comparison of siblings reads. */
function selectSortValues(sorts: readonly UiSort[]): RawBuilder<unknown> {
  const fields = selectTreeSorts(sorts).map(({ field }) => field);
  // Pairs of name and value, as json_object takes them, so that computed dates arrive under the
  // names of their fields.
  const dates = fields.filter(isDateField).map((field) => sql`${field}, ${dateValueOf(field)}`);
  const columns = fields.filter((field) => !isDateField(field)).map((field) => sql.ref(`block.${field}`));
  const dateFields = sql`json_object(${sql.join(dates)}) AS date_fields`;
  // The empty first item makes the list begin with a comma, so it can follow the metadata column
  // directly. Without sort fields it comes to nothing, and the query stays valid.
  return sql.join([sql``, ...columns, ...(dates.length > 0 ? [dateFields] : [])]);
}
