import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { UI_BLOCK_COLUMNS } from "./ui-block.ts";

const LOAD_BLOCKS = `
  SELECT ${UI_BLOCK_COLUMNS.map((column) => `block.${column}`).join(", ")},
    (SELECT json_group_object(block_date_types.type, date_value)
      FROM block_dates JOIN block_date_types ON block_date_types._id = block_dates.type
      WHERE block_dates.block = block._id) AS date_fields
  FROM json_each(?) AS wanted CROSS JOIN block ON block._id = wanted.value
  ORDER BY wanted.key`;

/** The stored blocks with these ids, in this order. */
export function loadBlocks(db: QueryConnection, ids: readonly number[]): BlockRow[] {
  return ids.length === 0 ? [] : db.all<BlockRow>(LOAD_BLOCKS, JSON.stringify(ids));
}
