import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { BLOCK_FULL_TEXT_TRIGGERS } from "../../../database/vault/schema/block-full-text.ts";
import { MISREAD_TEXT_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { listFewBlocks } from "./list-few-blocks.ts";
import { allOf, isAmong, isNotAmong, isTextOperator, type MaybeCondition, where } from "./ui-filters.ts";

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
  readonly misreadIds: readonly number[];
}

const INDEXED_COLUMNS = ["content", "property_text"];
const SHORTEST_TEXT = 3;

/**
 * None for other filters, for texts that are too short, and in a vault without a text index. `passes` tells whether a
 * block passes the filter.
 */
export function buildTextSearch(
  db: QueryConnection,
  { field, operator, value }: UiFilter,
  passes: MaybeCondition,
): TextSearch | undefined {
  if (!INDEXED_COLUMNS.includes(field) || !isTextOperator(operator) || typeof value !== "string") return;
  // A zero character would end the expression.
  if ([...value].length < SHORTEST_TEXT || value.includes("\0") || !hasTextIndex(db)) return;
  const expression = `(${field} : ${quoteFtsText(value)})`;
  const found = sql<{ _id: number }>`SELECT rowid AS _id FROM fts_block WHERE fts_block MATCH ${expression}`;
  const few = listFewBlocks(db, found);
  const isFound = few ? isAmong("block._id", few) : sql<never>`block._id IN (${found})`;
  // Both take small letters for capitals, but the index does so beyond ASCII too. To check many texts takes long.
  if (operator !== "contains" || !/^[ -~]*$/.test(value)) {
    const condition = allOf([isFound, passes]);
    return few ? { ids: listFewBlocks(db, sql`SELECT _id FROM block ${where(condition)}`) } : { condition };
  }
  const misreadIds = findMisread(db, passes);
  if (few) return { ids: few.filter((id) => !misreadIds.includes(id)) };
  const condition = allOf([isFound, isNotAmong("block._id", misreadIds)]);
  return { condition, lookup: { expression, misreadIds } };
}

function findMisread(db: QueryConnection, passes: MaybeCondition): number[] {
  const query = sql<{ _id: number }>`SELECT _id FROM block INDEXED BY idx_block_misread_text
    WHERE (${sql.raw(MISREAD_TEXT_CONDITION)}) AND NOT ${passes}`;
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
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
