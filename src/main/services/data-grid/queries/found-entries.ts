import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { selectFoundEntries } from "../../search/full-text/select-found-entries.ts";
import { rememberWhole } from "./read-summary.ts";
import type { MaybeCondition, SqlCondition } from "./ui-filters.ts";

/** What a person searches a list for, as in the search of all: by words and phrases, wherever they stand in an entry. */
export const WORDS_FIELD = "words";

/** Whether a block is an entry that the words lead to, as the blocks in the scope spell them. */
export function buildWordsCondition(
  db: QueryConnection,
  { value }: UiFilter,
  scope: MaybeCondition,
): SqlCondition | undefined {
  if (typeof value !== "string") return undefined;
  return sql`block._id IN (${selectFoundEntries(db, value, scope)})`;
}

/** The same entries, for a table: it asks for them with each page, and to look through all texts for "ai" takes seconds. */
export function listFoundEntries(
  db: QueryConnection,
  { value }: UiFilter,
  scope: MaybeCondition,
): readonly number[] | undefined {
  if (typeof value !== "string") return undefined;
  const { sql: places, parameters } = sql`${scope ?? sql``}`.compile(db.compose);
  return rememberWhole(db, JSON.stringify([WORDS_FIELD, value, places, parameters]), () => {
    const found = sql`SELECT DISTINCT _id FROM (${selectFoundEntries(db, value, scope)})`;
    return db.values<number>(found.compile(db.compose));
  });
}
