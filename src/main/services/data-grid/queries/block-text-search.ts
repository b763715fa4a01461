import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { BLOCK_FULL_TEXT_TRIGGERS } from "../../../database/vault/schema/block-full-text.ts";
import type { SqlCondition } from "./ui-filters.ts";

/** Finds the blocks that a filter on their text lets pass. */
export interface TextSearch {
  readonly expression: string;
  readonly condition: SqlCondition;
  /** Else it also finds blocks that the filter refuses. */
  readonly isExact: boolean;
}

const INDEXED_COLUMNS = ["content", "property_text"];
const SHORTEST_TEXT = 3;

export function isTextOperator(operator: string): boolean {
  return ["contains", "startsWith", "endsWith"].includes(operator);
}

/** None for other filters, for texts that are too short, and in a vault without a text index. */
export function buildTextSearch(
  db: QueryConnection,
  { field, operator, value }: UiFilter,
): TextSearch | undefined {
  if (!INDEXED_COLUMNS.includes(field) || !isTextOperator(operator) || typeof value !== "string") return;
  // A zero character would end the expression.
  if ([...value].length < SHORTEST_TEXT || value.includes("\0") || !hasTextIndex(db)) return;
  const expression = `${field} : ${quoteFtsText(value)}`;
  return {
    expression,
    condition: sql`block._id IN (SELECT rowid FROM fts_block WHERE fts_block MATCH ${expression})`,
    // Both take a small letter for a capital one, the index also beyond ASCII.
    isExact: operator === "contains" && /^[ -~]*$/.test(value),
  };
}

function hasTextIndex(db: QueryConnection): boolean {
  const parts = ["fts_block", ...BLOCK_FULL_TEXT_TRIGGERS];
  const places = parts.map(() => "?").join(", ");
  const { count } = db.get<{ count: number }>(
    `SELECT count(*) AS count FROM sqlite_master WHERE name IN (${places})`,
    ...parts,
  )!;
  return count === parts.length;
}
