import { type RawBuilder, sql } from "kysely";
import { compose, formsOf, patternOf } from "../../../../../shared/search/search-term.ts";
import { normalizeFtsOperatorQuery } from "../../../database/queries/normalize-fts-operator-query.ts";
import { allOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { readSearchTree, type SearchTree, wantedTermsOf } from "./search-tree.ts";

/** What is read before the first find, and from it on. */
const LEAD = 200;
const PASSAGE = 2000;

/** Searches what people have written themselves: it is little, and the full-text index leaves it out. */
export class WrittenSearch {
  readonly #tree: SearchTree;

  /** `query` is as somebody typed it. */
  constructor(query: string) {
    const { expression } = normalizeFtsOperatorQuery(query.replaceAll("\0", " "));
    this.#tree = readSearchTree(expression);
  }

  /** For SQL: holds for all texts that `takePassage` finds something in, and for a few others. */
  mayBeIn(text: RawBuilder<unknown>): MaybeCondition {
    return mayHold(text, this.#tree);
  }

  /** The part of the text with the first find, or nothing where the text isn't what is looked for. */
  takePassage(text: string): string | undefined {
    const composed = compose(text);
    if (!holds(composed, this.#tree)) return undefined;
    const places = wantedTermsOf(this.#tree).map((term) => composed.search(patternOf(term)));
    const first = Math.min(...places.filter((place) => place >= 0));
    const from = Math.max(0, first - LEAD);
    return composed.slice(from, first + PASSAGE).toWellFormed();
  }
}

function holds(text: string, tree: SearchTree): boolean {
  switch (tree.kind) {
    case "term":
      return tree.text !== "" && text.search(patternOf(tree.text)) >= 0;
    case "without":
      return holds(text, tree.wanted) && !holds(text, tree.unwanted);
    case "all":
      return tree.parts.every((part) => holds(text, part));
    default:
      return tree.parts.some((part) => holds(text, part));
  }
}

function mayHold(text: RawBuilder<unknown>, tree: SearchTree): MaybeCondition {
  switch (tree.kind) {
    case "term":
      // Signs may be stored in another way.
      return allOf((tree.text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []).map((word) => containsWord(text, word)));
    case "without":
      return mayHold(text, tree.wanted);
    case "all":
      return allOf(tree.parts.map((part) => mayHold(text, part)));
    default: {
      const conditions = tree.parts.map((part) => mayHold(text, part));
      return conditions.includes(undefined) ? undefined : sql`(${sql.join(conditions, sql` OR `)})`;
    }
  }
}

/** SQLite itself knows the small letters of ASCII only. */
function containsWord(text: RawBuilder<unknown>, word: string): MaybeCondition {
  if (/^[\dA-Za-z]+$/.test(word)) return sql`${text} LIKE ${`%${word}%`}`;
  const [first = "", ...rest] = word.toLowerCase();
  const cases = [word, word.toLowerCase(), word.toUpperCase(), first.toUpperCase() + rest.join("")];
  const forms = [...new Set(cases.flatMap(formsOf))].map((form) => sql`instr(${text}, ${form})`);
  return sql`(${sql.join(forms, sql` OR `)})`;
}
