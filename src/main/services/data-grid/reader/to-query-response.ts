/*
 * Gives a page of rows the form of a grid response, leaves out `nextCursor` if it is undefined,
 * and reports a missing offset as 0.
 */
import type { DataGridQueryResponse } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { UiPagination, UiQueryResult } from "../../../../../shared/data-grid/ui-records.ts";

export function toQueryResponse<Row>(
  { rows, total, hasMore, nextCursor }: UiQueryResult<Row>,
  { offset = 0 }: UiPagination,
): DataGridQueryResponse<Row> {
  return {
    data: rows,
    totalCount: total,
    hasMore,
    ...(nextCursor !== undefined && { nextCursor }),
    queryOffset: offset,
  };
}
