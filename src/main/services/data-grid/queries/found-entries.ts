import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { selectFoundEntries } from "../../search/full-text/select-found-entries.ts";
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
