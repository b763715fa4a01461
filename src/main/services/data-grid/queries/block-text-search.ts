import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { BLOCK_FULL_TEXT_TRIGGERS } from "../../../database/vault/schema/block-full-text.ts";
import { MISREAD_TEXT_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { readSummary } from "./read-summary.ts";
import { allOf, isAmong, isNotAmong, isTextOperator, type MaybeCondition } from "./ui-filters.ts";

/** How the blocks that pass a filter on their text are found by the text index. */
export interface TextSearch {
  readonly condition: MaybeCondition;
  /** Whether the condition names the blocks themselves. */
  readonly isList: boolean;
  /** How the text index alone finds them. */
  readonly lookup?: TextLookup;
}

export interface TextLookup {
  readonly expression: string;
  /** Blocks that don't pass although the index finds them. */
  readonly misreadIds: readonly number[];
  /** All others that it finds, unless they are many. */
  readonly ids: readonly number[] | undefined;
}

const INDEXED_COLUMNS = ["content", "property_text"];
const SHORTEST_TEXT = 3;
const LONGEST_LIST = 50_000;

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
  const expression = `${field} : ${quoteFtsText(value)}`;
  const found = findFew(db, expression);
  const isFound = found
    ? isAmong("block._id", found)
    : sql<never>`block._id IN (SELECT rowid FROM fts_block WHERE fts_block MATCH ${expression})`;
  const isList = found !== undefined;
  // Both take small letters for capitals, but the index does so beyond ASCII too. To check many texts takes long.
  if (operator !== "contains" || !/^[ -~]*$/.test(value)) {
    return { condition: allOf([isFound, passes]), isList };
  }
  const misreadIds = findMisread(db, passes);
  const condition = allOf([isFound, isNotAmong("block._id", misreadIds)]);
  const ids = found?.filter((id) => !misreadIds.includes(id));
  return { condition, isList, lookup: { expression, misreadIds, ids } };
}

/** None where there are many. */
function findFew(db: QueryConnection, expression: string): number[] | undefined {
  const query = sql<{ rowid: number }>`
    SELECT rowid FROM fts_block WHERE fts_block MATCH ${expression} LIMIT ${LONGEST_LIST + 1}`;
  const rows = readSummary(db, query.compile(db.compose));
  return rows.length > LONGEST_LIST ? undefined : rows.map(({ rowid }) => rowid);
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
