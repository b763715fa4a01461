import type Database from "better-sqlite3";
import { type RawBuilder, sql } from "kysely";
import {
  compose,
  formsOf,
  isIndexed,
  isWholeWord,
  patternOf,
} from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { indexedTexts } from "../../../database/vault/schema/block-full-text.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";
import { allOf, anyOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { isStillWanted } from "../../data-grid/reader/interruption.ts";

const STORED_TEXTS = [sql.raw(searchedText("block")), sql.ref("block.property_text")];
const COMPARED_TEXTS = Object.values(indexedTexts("block")).map((text) => sql.raw(text));

/** Between it and what stands beside it, as in 🤷‍♀️ and 1️⃣, stored texts may have signs that nobody sees. */
const PICTURE_BESIDE_SIGN = /[\p{So}\p{Me}](?=.)|(?<=.)[\p{So}\p{Me}]/u;

const prepared = new WeakSet<Database.Database>();
const patterns = new Map<string, RegExp>();
const MAX_PATTERNS = 100;

/**
 * Whether a block of `block` holds a term, which its texts tell. The index finds most terms quicker, but no short ones.
 * `isInText` leaves out what stands beside the text.
 */
export function holdsTerm({ raw }: QueryConnection, term: string, isInText = false): MaybeCondition {
  if (isWholeWord(term)) addWordFunction(raw);
  const picture = PICTURE_BESIDE_SIGN.exec(term)?.[0];
  const isHeld = STORED_TEXTS.slice(0, isInText ? 1 : undefined).map((stored, index) => {
    const text = isIndexed(term) || picture ? COMPARED_TEXTS[index]! : stored;
    // To compare a text takes much longer than to look for a sign in it.
    const contains = allOf([
      picture ? sql`instr(${stored}, ${picture})` : undefined,
      containsAny(text, term),
    ]);
    // To call a function for each text takes long.
    return isWholeWord(term) ? sql<never>`(${contains} AND holds_word(${text}, ${term}))` : contains;
  });
  return allOf([isStillWanted(raw), anyOf(isHeld)]);
}

/** SQLite itself knows the small letters of ASCII only. */
function containsAny(text: RawBuilder<unknown>, term: string): MaybeCondition {
  if (/^[\w ]+$/.test(term)) return sql`${text} LIKE ${`%${term.replaceAll("_", "\\_")}%`} ESCAPE '\\'`;
  const cases = [term, term.toLowerCase(), term.toUpperCase(), toTitleCase(term)];
  const forms = new Set(cases.flatMap(formsOf).flatMap((form) => [form, form.replaceAll("'", "’")]));
  return anyOf([...forms].map((form) => sql`instr(${text}, ${form})`));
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
