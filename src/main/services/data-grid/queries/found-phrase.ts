import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { findTexts } from "../../search/full-text/find-texts.ts";
import { findDatastoresInDeletion } from "./datastores-in-deletion.ts";
import { type MaybeCondition, where } from "./ui-filters.ts";

/** What a person searches a document for: all that was typed, as one phrase. */
export const PHRASE_FIELD = "phrase";

/** Those at the top of the document, where it has more. */
const MOST_FINDS = 10_000;
const FROM_TOP = [{ field: "createdTime", direction: "asc" }] as const;

/**
 * The blocks in which a search finds the phrase, among those that are within the document. Who speaks, names of files and
 * the like only count where no text holds it: whoever looks for a name doesn't want all that this person wrote.
 */
export function findPhrase(
  db: QueryConnection,
  { value }: UiFilter,
  isWithin: MaybeCondition,
  documentId: number,
): number[] {
  const ends = sql<{ first: number | null; last: number | null }>`
    SELECT min(_id) AS first, max(_id) AS last FROM block ${where(isWithin)}`;
  const { first, last } = db.get(ends.compile(db.compose))!;
  if (first === null || last === null) return [];
  const search = {
    // Some put it into quotation marks, as elsewhere.
    query: quoteFtsText(String(value).replace(/^"|"$/g, "")),
    scope: isWithin,
    ids: { first, last },
    inDeletion: findDatastoresInDeletion(db),
    isForPeople: true,
    finds: "passages",
  } as const;
  const find = (isInText: boolean) =>
    findTexts(db, { ...search, isInText }, FROM_TOP, { limit: MOST_FINDS, offset: 0 }).ranked;
  const inTexts = find(true);
  // A chat may be called after somebody in it, which leads nowhere.
  const isWritten = inTexts.some(({ _id }) => _id !== documentId);
  return (isWritten ? inTexts : find(false)).map(({ _id }) => _id);
}
