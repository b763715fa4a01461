import { sql } from "kysely";
import { type AccentedForms, accentedFormsOf, withoutAccents } from "../../../../../shared/search/accents.ts";
import { anyAccentPatternOf, compose, isIndexed } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { readableText } from "../../../database/vault/schema/readable-text.ts";
import { isAmong } from "../../data-grid/queries/ui-filters.ts";
import { isStillWanted } from "../../data-grid/reader/interruption.ts";
import { toExpression } from "./search-plan.ts";
import { join, listWords, replaceTerms, type SearchTree } from "./search-tree.ts";

interface StoredText {
  readonly _id: number;
  readonly content: string;
  readonly property_text: string;
}

const APOSTROPHES: readonly string[] = ["'", "’"];
const PIECE_LENGTH = 3;
/** More of them find hardly less. */
const PIECES_OF_TERM = 3;
/** To see whether the index knows so many takes some hundredths of a second. */
const MANY_FORMS = 2000;
const PORTION = 2000;
/** Texts that hold the pieces in other words only. */
const MOST_PORTIONS = 5;

/**
 * The same search, with its words as the texts of the vault spell them, whatever accents they have: "munchen" becomes
 * "münchen". Nothing where no text has them. The index takes each accented letter for another one.
 */
export function findOtherAccents(db: QueryConnection, tree: SearchTree): SearchTree | undefined {
  const pieces = new PieceFinder(db).findPieces(tree);
  if (!pieces) return undefined;
  const spellings = new Map(listTerms(tree).map((term) => [term, new Set<string>()]));
  const patterns = new Map([...spellings.keys()].map((term) => [term, anyAccentPatternOf(term)]));
  // Most texts lack one of the words.
  const required = listWords(tree).map((word) => new RegExp(patterns.get(word)!.source, "iu"));
  const respell = () =>
    replaceTerms(tree, (term) => {
      const found = Array.from(spellings.get(term.text)!, (text) => ({ kind: "term", text }) as const);
      return found.length > 0 ? join("any", found) : term;
    });

  let before = Number.MAX_SAFE_INTEGER;
  for (let portion = 0; portion < MOST_PORTIONS; portion += 1) {
    // Whatever holds a spelling that is known already is found with it.
    const texts = readTexts(db, `(${pieces}) NOT (${toExpression(respell())})`, before);
    for (const { content, property_text: properties } of texts) {
      const text = compose(`${content}\n${properties}`);
      if (required.some((pattern) => !pattern.test(text))) continue;
      for (const [term, pattern] of patterns) {
        for (const [, found] of text.matchAll(pattern)) spellings.get(term)!.add(found!);
      }
    }
    if (texts.length < PORTION) break;
    before = texts.at(-1)!._id;
  }
  return [...spellings.values()].some(({ size }) => size > 0) ? respell() : undefined;
}

/** Also those that must not be there. */
function listTerms(tree: SearchTree): string[] {
  const terms = new Set<string>();
  replaceTerms(tree, (term) => {
    terms.add(term.text);
    return term;
  });
  return [...terms].filter(Boolean);
}

/** The latest before this id that the index finds. */
function readTexts(db: QueryConnection, expression: string, before: number): StoredText[] {
  const find = sql<{ _id: number }>`
    SELECT rowid AS _id FROM fts_block
    WHERE fts_block MATCH ${expression} AND rowid < ${before} AND ${isStillWanted(db.raw, "fts_block.rowid")}
    ORDER BY rowid DESC LIMIT ${PORTION}`;
  const ids = db.all(find.compile(db.compose)).map(({ _id }) => _id);
  const read = sql<StoredText>`
    SELECT _id, ${sql.raw(readableText("block"))} AS content, property_text FROM block
    WHERE ${isAmong("block._id", ids)} ORDER BY _id DESC`;
  return db.all(read.compile(db.compose));
}

/** Looks up which forms of pieces the index knows: of the many that accents allow, a vault has few. */
class PieceFinder {
  readonly #isKnown: (form: string) => boolean;
  #lookedUpCount = 0;

  constructor(db: QueryConnection) {
    const find = db.raw.prepare("SELECT 1 FROM fts_block WHERE fts_block MATCH ? LIMIT 1");
    this.#isKnown = (form) => find.get(quoteFtsText(form)) !== undefined;
  }

  /** What a text has to hold for the index; null where none does, undefined where the index can't tell. */
  findPieces(tree: SearchTree): string | null | undefined {
    switch (tree.kind) {
      case "term":
        return isIndexed(tree.text) ? this.#findPiecesOfTerm(tree.text) : undefined;
      case "without":
        return this.findPieces(tree.wanted);
      case "all":
        return this.#joinAll(tree.parts);
      default: {
        const parts = tree.parts.map((part) => this.findPieces(part));
        if (parts.includes(undefined)) return undefined;
        return parts.filter((part) => part !== null).join(" OR ") || null;
      }
    }
  }

  /** Some words of a sentence lead to few texts already. */
  #joinAll(parts: readonly SearchTree[]): string | null | undefined {
    const costOf = (part: SearchTree) =>
      part.kind === "term" && isIndexed(part.text) ? listPieces(part.text)[0]!.formCount : MANY_FORMS;
    const found: string[] = [];
    for (const part of parts.toSorted((one, other) => costOf(one) - costOf(other))) {
      if (found.length > 0 && !this.#mayLookUp(costOf(part))) break;
      const pieces = this.findPieces(part);
      if (pieces === null) return null;
      if (pieces) found.push(`(${pieces})`);
    }
    return found.join(" AND ") || undefined;
  }

  #findPiecesOfTerm(term: string): string | null {
    const found: string[] = [];
    for (const { letters, formCount } of listPieces(term).slice(0, PIECES_OF_TERM)) {
      if (found.length > 0 && !this.#mayLookUp(formCount)) break;
      this.#lookedUpCount += formCount;
      const forms = [...listForms(letters)].filter(this.#isKnown);
      if (forms.length === 0) return null;
      found.push(`(${forms.map(quoteFtsText).join(" OR ")})`);
    }
    return found.join(" AND ");
  }

  #mayLookUp(formCount: number): boolean {
    return this.#lookedUpCount + formCount <= MANY_FORMS;
  }
}

interface AccentedPiece {
  readonly letters: readonly AccentedForms[];
  readonly formCount: number;
}

/** Those with the fewest accented forms first. */
function listPieces(term: string): AccentedPiece[] {
  const letters = Array.from(withoutAccents(term), (letter) =>
    APOSTROPHES.includes(letter)
      ? { composed: APOSTROPHES, decomposed: APOSTROPHES }
      : accentedFormsOf(letter),
  );
  return Array.from({ length: letters.length - PIECE_LENGTH + 1 }, (_, start) => {
    const piece = letters.slice(start, start + PIECE_LENGTH);
    return { letters: piece, formCount: piece.reduce((count, { composed }) => count * composed.length, 1) };
  }).toSorted((one, other) => one.formCount - other.formCount);
}

/** How texts with these letters may begin, where an accent counts as a letter of its own if it stands behind one. */
function listForms(letters: readonly AccentedForms[]): Set<string> {
  const combine = (forms: readonly (readonly string[])[]) =>
    forms.reduce<string[]>(
      (beginnings, next) => [
        ...new Set(
          beginnings.flatMap((beginning) =>
            [...beginning].length < PIECE_LENGTH
              ? next.map((form) => [...(beginning + form)].slice(0, PIECE_LENGTH).join(""))
              : beginning,
          ),
        ),
      ],
      [""],
    );
  return new Set([
    ...combine(letters.map(({ composed }) => composed)),
    ...combine(letters.map(({ decomposed }) => decomposed)),
  ]);
}
