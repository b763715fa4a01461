import type Database from "better-sqlite3";
import { sql } from "kysely";
import { compose, formsOf, isWholeWord, patternOf } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { allOf, anyOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { isStillWanted } from "../../data-grid/reader/interruption.ts";

const COLUMNS = ["block.content", "block.property_text"];

const prepared = new WeakSet<Database.Database>();
const patterns = new Map<string, RegExp>();
const MAX_PATTERNS = 100;

/** Whether a block of `block` holds a term that is too short for the index. */
export function holdsShortTerm({ raw }: QueryConnection, term: string): MaybeCondition {
  if (isWholeWord(term)) addWordFunction(raw);
  const isHeld = COLUMNS.map((column) => {
    const contains = containsAny(column, term);
    // To call a function for each text takes long.
    return isWholeWord(term)
      ? sql<never>`(${contains} AND holds_word(${sql.ref(column)}, ${term}))`
      : contains;
  });
  return allOf([isStillWanted(raw), anyOf(isHeld)]);
}

/** SQLite itself knows the small letters of ASCII only. */
function containsAny(column: string, term: string): MaybeCondition {
  if (/^[\w ]+$/.test(term))
    return sql`${sql.ref(column)} LIKE ${`%${term.replaceAll("_", "\\_")}%`} ESCAPE '\\'`;
  const cases = [term, term.toLowerCase(), term.toUpperCase(), toTitleCase(term)];
  const forms = new Set(cases.flatMap(formsOf));
  return anyOf([...forms].map((form) => sql`instr(${sql.ref(column)}, ${form})`));
}

function toTitleCase(term: string): string {
  const [first = "", ...rest] = term.toLowerCase();
  return first.toUpperCase() + rest.join("");
}

function addWordFunction(database: Database.Database): void {
  if (prepared.has(database)) return;
  database.function("holds_word", { deterministic: true }, (text: string, word: string) => {
    // To compose millions of texts takes long, and "ai" looks the same in all of them.
    const comparable = /^[ -~]*$/.test(word) ? text : compose(text);
    return Number(findPattern(word).test(comparable));
  });
  prepared.add(database);
}

function findPattern(word: string): RegExp {
  const known = patterns.get(word);
  if (known) return known;
  if (patterns.size >= MAX_PATTERNS) patterns.clear();
  // One that goes on from its last find would pass over the beginning of the next text.
  const pattern = new RegExp(patternOf(word).source, "iu");
  patterns.set(word, pattern);
  return pattern;
}
