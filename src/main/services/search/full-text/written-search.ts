import { type RawBuilder, sql } from "kysely";
import { withoutAccents } from "../../../../../shared/search/accents.ts";
import { comparedQuery } from "../../../../../shared/search/compared-text.ts";
import { anyAccentPatternOf, compose, formsOf, patternOf } from "../../../../../shared/search/search-term.ts";
import { normalizeFtsOperatorQuery } from "../../../database/queries/normalize-fts-operator-query.ts";
import { allOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { readSearchTree, type SearchTree, wantedTermsOf } from "./search-tree.ts";

/** What is read before the first find, and from it on. */
const LEAD = 200;
const PASSAGE = 2000;

/** Searches what people have written themselves: it is little, and the full-text index leaves it out. */
export class WrittenSearch {
  readonly #tree: SearchTree;
  readonly #isAnyAccent: boolean;
  readonly #patterns = new Map<string, RegExp>();

  /** `query` is as somebody typed it. */
  constructor(query: string, { isAnyAccent = false } = {}) {
    this.#isAnyAccent = isAnyAccent;
    const { expression } = normalizeFtsOperatorQuery(comparedQuery(query));
    this.#tree = readSearchTree(expression);
  }

  /**
   * For SQL: holds for all texts that `takePassage` finds something in, and for a few others. Words with something within
   * them that nobody sees are only found whatever the accents.
   */
  mayBeIn(text: RawBuilder<unknown>): MaybeCondition {
    const containsWord = this.#isAnyAccent ? containsLetters : containsWordAsTyped;
    return mayHold(this.#tree, (word) => containsWord(text, word));
  }

  /** The part of the text with the first find, or nothing where the text isn't what is looked for. */
  takePassage(text: string): string | undefined {
    const composed = compose(text);
    const find = (term: string) => composed.search(this.#patternOf(term));
    if (!holds(this.#tree, find)) return undefined;
    const places = wantedTermsOf(this.#tree).map(find);
    const first = Math.min(...places.filter((place) => place >= 0));
    const from = Math.max(0, first - LEAD);
    return composed.slice(from, first + PASSAGE).toWellFormed();
  }

  #patternOf(term: string): RegExp {
    const known = this.#patterns.get(term);
    if (known) return known;
    const pattern = this.#isAnyAccent ? anyAccentPatternOf(term) : patternOf(term);
    this.#patterns.set(term, pattern);
    return pattern;
  }
}

/** What finds nothing as it was typed is looked for again, whatever the accents. */
export async function searchWriting<Found>(
  query: string,
  find: (search: WrittenSearch) => Promise<Found[]>,
): Promise<Found[]> {
  const found = await find(new WrittenSearch(query));
  return found.length > 0 ? found : find(new WrittenSearch(query, { isAnyAccent: true }));
}

/** `find` tells where a term stands, and -1 if it doesn't. */
function holds(tree: SearchTree, find: (term: string) => number): boolean {
  switch (tree.kind) {
    case "term":
      return tree.text !== "" && find(tree.text) >= 0;
    case "without":
      return holds(tree.wanted, find) && !holds(tree.unwanted, find);
    case "all":
      return tree.parts.every((part) => holds(part, find));
    default:
      return tree.parts.some((part) => holds(part, find));
  }
}

function mayHold(tree: SearchTree, containsWord: (word: string) => MaybeCondition): MaybeCondition {
  switch (tree.kind) {
    case "term":
      // Signs may be stored in another way.
      return allOf((tree.text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).map(containsWord));
    case "without":
      return mayHold(tree.wanted, containsWord);
    case "all":
      return allOf(tree.parts.map((part) => mayHold(part, containsWord)));
    default: {
      const conditions = tree.parts.map((part) => mayHold(part, containsWord));
      return conditions.includes(undefined) ? undefined : sql`(${sql.join(conditions, sql` OR `)})`;
    }
  }
}

/** SQLite itself knows the small letters of ASCII only. */
function containsWordAsTyped(text: RawBuilder<unknown>, word: string): MaybeCondition {
  if (/^[\dA-Za-z]+$/.test(word)) return sql`${text} LIKE ${`%${word}%`}`;
  const [first = "", ...rest] = word.toLowerCase();
  const cases = [word, word.toLowerCase(), word.toUpperCase(), first.toUpperCase() + rest.join("")];
  const forms = [...new Set(cases.flatMap(formsOf))].map((form) => sql`instr(${text}, ${form})`);
  return sql`(${sql.join(forms, sql` OR `)})`;
}

function containsLetters(text: RawBuilder<unknown>, word: string): MaybeCondition {
  return sql`instr(without_accents(${text}), ${withoutAccents(word)})`;
}
