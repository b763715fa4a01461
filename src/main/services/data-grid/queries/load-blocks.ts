import type { BlockRow } from "../../../../../shared/data-grid/block-row.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { UI_BLOCK_COLUMNS } from "./ui-block.ts";

const TEXT_COLUMNS: readonly string[] = ["content", "property_text", "annotations_text"];

// SQLite cuts no text behind a zero character: all that follows would be missing.
const hasZero = (column: string) => `instr(block.${column}, char(0))`;

const LOAD_BLOCKS = selectBlocks(UI_BLOCK_COLUMNS.map((column) => `block.${column}`));
// A single text can have many megabytes. How many bytes it has is known without reading it.
const LOAD_BEGINNINGS = selectBlocks([
  ...UI_BLOCK_COLUMNS.map((column) =>
    TEXT_COLUMNS.includes(column) ? `${selectBeginning(column)} AS ${column}` : `block.${column}`,
  ),
  `iif(octet_length(block.content) > :maxLength AND NOT ${hasZero("content")},
    nullif(max(length(block.content), :maxLength), :maxLength), NULL) AS text_length`,
]);

function selectBeginning(column: string): string {
  return `iif(octet_length(block.${column}) <= :maxLength OR ${hasZero(column)}, block.${column},
    substr(block.${column}, 1, :maxLength))`;
}

function selectBlocks(columns: readonly string[]): string {
  return `
  SELECT ${columns.join(", ")},
    (SELECT json_group_object(block_date_types.type, date_value)
      FROM block_dates JOIN block_date_types ON block_date_types._id = block_dates.type
      WHERE block_dates.block = block._id) AS date_fields
  FROM json_each(:ids) AS wanted CROSS JOIN block ON block._id = wanted.value
  ORDER BY wanted.key`;
}

/** The stored blocks with these ids, in this order. */
export function loadBlocks(db: QueryConnection, ids: readonly number[], maxTextLength?: number): BlockRow[] {
  if (ids.length === 0) return [];
  const list = JSON.stringify(ids);
  return maxTextLength === undefined
    ? db.all<BlockRow>(LOAD_BLOCKS, { ids: list })
    : db.all<BlockRow>(LOAD_BEGINNINGS, { ids: list, maxLength: maxTextLength });
}
