/*
 * Reads one page of blocks. The filters become a scope, the scope is counted, the ids of the page
 * are picked in sorted order, and only then are the rows loaded for these ids and turned into UI
 * blocks with link previews and folders. A cursor takes the place of the offset and adds a
 * condition on one field. The count doesn't include that condition, so the total stays that of the
 * whole list on every page.
 */
import { sql } from "kysely";
import { toEventTime } from "../../../../../shared/calendar/event-time.ts";
import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, isDateField } from "./block-dates.ts";
import { BLOCK_ENTITY, isTimeColumn, toBlockColumn } from "./block-entity.ts";
import { buildBlockScope, countBlocks } from "./block-filters.ts";
import { withFolders } from "./entry-folders.ts";
import { withLinkPreviews } from "./link-preview-fields.ts";
import { loadBlocks } from "./load-blocks.ts";
import { selectBlockIds } from "./select-block-ids.ts";
import { isUntimed } from "./time-condition.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { toUiBlocks } from "./to-ui-blocks.ts";
import { anyOf, buildExpressionCondition, type MaybeCondition } from "./ui-filters.ts";

const DEFAULT_LIMIT = 50;

/** One page of the blocks that pass the filters, and a further condition where there is one. */
export function executeBlocksUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
  condition?: MaybeCondition,
): UiQueryResult<UiBlock> {
  const { cursor, cursorField = "_id" } = pagination;
  // None and 0 both become 50, because || treats 0 as missing; -5 becomes 1, and anything above
  // the entity's maximum is cut to it.
  const limit = Math.min(Math.max(pagination.limit || DEFAULT_LIMIT, 1), BLOCK_ENTITY.maxLimit);
  const offset = cursor === undefined ? Math.max(pagination.offset ?? 0, 0) : 0;
  const scope = buildBlockScope(db, filters, condition);
  const total = countBlocks(db, scope);
  const ids = selectBlockIds(db, scope, total, sorts, {
    limit,
    offset,
    start: buildCursorCondition(pagination),
  });
  const stored = loadBlocks(db, ids);
  const last = stored.at(-1);
  // Without a cursor the total decides: offset 50 and limit 50 of 100 blocks leave nothing, as 100
  // < 100 is false. With a cursor the total can't tell how many blocks remain, so a full page
  // counts as a sign of more, and the next one may turn out empty.
  return {
    rows: withFolders(db, withLinkPreviews(db, toUiBlocks(db, stored))),
    total,
    hasMore: stored.length === limit && (cursor !== undefined || offset + limit < total),
    nextCursor: last && cursorValueOf(last, cursorField),
  };
}

function buildCursorCondition(pagination: UiPagination): MaybeCondition {
  const { cursor, cursorField: field = "_id", cursorDirection } = pagination;
  if (cursor === undefined) return undefined;
  // Any direction but "before", a missing one included, asks for greater values. The comparison is
  // strict, so the row that gave the cursor isn't listed again.
  const operator = cursorDirection === "before" ? "lt" : "gt";
  const time = toEpochMs(cursor);
  if (isDateField(field))
    return time === null ? undefined : buildDateCondition({ field, operator, value: time });
  const column = toBlockColumn(field);
  // The field comes from the request: only a name that the table has may become a column
  // reference. Any other leaves the page without a cursor condition.
  if (!Object.hasOwn(BLOCK_ENTITY.table.columns, column)) return undefined;
  const isBehind = (value: unknown) =>
    buildExpressionCondition(sql.ref(`block.${column}`), { field, operator, value });
  if (!isTimeColumn(column)) return isBehind(cursor);
  // Behind all times come the blocks that have none, and nothing behind them.
  return time === 0 ? sql`false` : anyOf([isBehind(time ?? cursor), isUntimed(column)]);
}

/**
 * The counterpart of buildCursorCondition: what this returns for the last row of a page is what
 * the next request hands in as its cursor. A null column or a missing date gives no cursor.
 */
function cursorValueOf(row: BlockRow, cursorField: string): string | undefined {
  if (isDateField(cursorField)) {
    const dates = JSON.parse(row.date_fields);
    const date = dates[cursorField];
    return date === undefined ? undefined : String(toEventTime(date, dates, parseRecord(row.metadata) ?? {}));
  }
  const value = new Map(Object.entries(row)).get(toBlockColumn(cursorField)) ?? undefined;
  return value === undefined ? undefined : String(value);
}
