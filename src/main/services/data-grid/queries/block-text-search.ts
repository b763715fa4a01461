import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { formsOf, isIndexed } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { BLOCK_FULL_TEXT_TRIGGERS } from "../../../database/vault/schema/block-full-text.ts";
import { listFewBlocks } from "./list-few-blocks.ts";
import { allOf, isAmong, isTextOperator, type MaybeCondition, where } from "./ui-filters.ts";

/** How the blocks that pass a filter on their text are found. */
export interface TextSearch {
  /** All of them, unless they are many. */
  readonly ids?: readonly number[] | undefined;
  readonly condition?: MaybeCondition;
  /** How the text index alone finds them. */
  readonly lookup?: TextLookup;
}

export interface TextLookup {
  /** None where the filter only leaves out blocks. */
  readonly expression?: string;
  /** Blocks that don't pass although the index finds them. */
  readonly exceptIds?: readonly number[];
}

const INDEXED_COLUMNS = ["content", "property_text"];

/**
 * None for other filters, for texts that are too short, and in a vault without a text index. A text contains what the
 * index finds in it. Where it begins or ends with something, `passes` has to tell.
 */
export function buildTextSearch(
  db: QueryConnection,
  { field, operator, value }: UiFilter,
  passes: MaybeCondition,
): TextSearch | undefined {
  if (!INDEXED_COLUMNS.includes(field) || !isTextOperator(operator) || typeof value !== "string") return;
  if (!isIndexed(value) || !hasTextIndex(db)) return;
  const expression = `(${field} : (${formsOf(value).map(quoteFtsText).join(" OR ")}))`;
  const found = sql<{ _id: number }>`SELECT rowid AS _id FROM fts_block WHERE fts_block MATCH ${expression}`;
  const few = listFewBlocks(db, found);
  const isFound = few ? isAmong("block._id", few) : sql<never>`block._id IN (${found})`;
  if (operator === "contains")
    return few ? { ids: few, condition: isFound } : { condition: isFound, lookup: { expression } };
  const condition = allOf([isFound, passes]);
  return few ? { ids: listFewBlocks(db, sql`SELECT _id FROM block ${where(condition)}`) } : { condition };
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
