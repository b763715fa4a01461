import { sql } from "kysely";
import { type AccentedForms, accentedFormsOf, withoutAccents } from "../../../../../shared/search/accents.ts";
import { comparedText } from "../../../../../shared/search/compared-text.ts";
import { anyAccentPatternOf, compose, formsOf, isIndexed } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";
import { remember } from "../../data-grid/queries/read-summary.ts";
import { isAmong } from "../../data-grid/queries/ui-filters.ts";
import { isStillWanted } from "../../data-grid/reader/interruption.ts";
import { toExpression } from "./search-plan.ts";
import { join, listWords, replaceTerms, type SearchTree } from "./search-tree.ts";

interface StoredText {
  readonly content: string;
  readonly property_text: string;
}

const PIECE_LENGTH = 3;
/** To see whether the index knows so many takes some hundredths of a second. */
const MANY_FORMS = 2000;
/** Takes less time than to read the texts that would be found otherwise. */
const FEW_FORMS = 200;
const MOST_KNOWN_PIECES = 50_000;
const PORTION = 2000;
/** Of a sentence only some words are looked up, and most texts with these lack the others. */
const MOST_PORTIONS = 5;

/**
 * The same search, with its words as the texts of the vault spell them, whatever accents they have: "munchen" becomes
 * "münchen", or either if what was typed is kept. Nothing where no text has them. The index takes each accented letter for
 * another one.
 */
export function findOtherAccents(
  db: QueryConnection,
  tree: SearchTree,
  { keepsTyped = false } = {},
): SearchTree | undefined {
  const finder = new SpellingFinder(db);
  if (tree.kind === "term" && !isIndexed(tree.text)) {
    const spelled = finder.findShortWord(tree.text);
    return spelled && keepsTyped ? join("any", [spelled, tree]) : spelled;
  }
  const known = finder.findSpellings(tree);
  if (!known || known === toExpression(tree).toLowerCase()) return undefined;
  const spellings = new Map(listTerms(tree).map((term) => [term, new Set<string>()]));
  const patterns = new Map([...spellings.keys()].map((term) => [term, anyAccentPatternOf(term)]));
  // Most texts lack one of the words.
  const required = listWords(tree).map((word) => new RegExp(patterns.get(word)!.source, "iu"));
  const respell = () =>
    replaceTerms(tree, (term) => {
      const found = Array.from(spellings.get(term.text) ?? [], (text) => ({ kind: "term", text }) as const);
      return found.length > 0 ? join("any", keepsTyped ? [...found, term] : found) : term;
    });

  let before = Number.MAX_SAFE_INTEGER;
  for (let portion = 0; portion < MOST_PORTIONS; portion += 1) {
    // Whatever holds a spelling that is known already is found with it. What was typed has found nothing, or is kept.
    const isSpelled = keepsTyped || portion > 0;
    const sought = isSpelled ? `(${known}) NOT (${toExpression(respell())})` : known;
    const ids = findTextsBefore(db, sought, before);
    for (const text of readTexts(db, ids)) {
      if (required.some((pattern) => !pattern.test(text))) continue;
      for (const [term, pattern] of patterns) {
        for (const [, found] of text.matchAll(pattern)) spellings.get(term)!.add(comparedText(found!));
      }
    }
    if (ids.length < PORTION) break;
    before = ids.at(-1)!;
  }
  return [...spellings.values()].some(({ size }) => size > 0) ? respell() : undefined;
}

/** The word as some entries spell it, or as it is. Nothing where they have too many texts to look through. */
export function findSpellingsIn(
  db: QueryConnection,
  word: SearchTree,
  entries: ReadonlySet<number>,
): SearchTree | undefined {
  const held = sql<{ _id: number }>`
    SELECT block AS _id FROM block_entry WHERE ${isAmong("entry", [...entries])} LIMIT ${PORTION}`;
  const ids = db.all(held.compile(db.compose)).map(({ _id }) => _id);
  if (ids.length === PORTION) return undefined;
  const texts = readTexts(db, ids);
  return replaceTerms(word, (term) => {
    const pattern = anyAccentPatternOf(term.text);
    const spellings = new Set(
      texts.flatMap((text) => Array.from(text.matchAll(pattern), ([, found]) => comparedText(found!))),
    );
    return join("any", [...Array.from(spellings, (text) => ({ kind: "term", text }) as const), term]);
  });
}

/** Whether texts have words that begin like each of these. Else the index only finds "елка" in "тарелка". */
export function areWords(db: QueryConnection, tree: SearchTree): boolean {
  const find = db.raw.prepare("SELECT 1 FROM fts_block WHERE fts_block MATCH ? LIMIT 1");
  const beginWord = (form: string) =>
    [`^ ${quoteFtsText(form)}`, quoteFtsText(` ${form}`), quoteFtsText(`\n${form}`)].join(" OR ");
  return listWords(tree)
    .filter(isIndexed)
    .every((word) => find.get(formsOf(word).map(beginWord).join(" OR ")) !== undefined);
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
function findTextsBefore(db: QueryConnection, expression: string, before: number): number[] {
  const find = sql<{ _id: number }>`
    SELECT rowid AS _id FROM fts_block
    WHERE fts_block MATCH ${expression} AND rowid < ${before} AND ${isStillWanted(db.raw, "fts_block.rowid")}
    ORDER BY rowid DESC LIMIT ${PORTION}`;
  return db.all(find.compile(db.compose)).map(({ _id }) => _id);
}

function readTexts(db: QueryConnection, ids: readonly number[]): string[] {
  const read = sql<StoredText>`
    SELECT ${sql.raw(searchedText("block"))} AS content, property_text FROM block WHERE ${isAmong("block._id", ids)}`;
  return db
    .all(read.compile(db.compose))
    .map(({ content, property_text: properties }) => compose(`${content}\n${properties}`));
}

/** Looks up how the index knows words: of the many spellings that accents allow, a vault has few. */
class SpellingFinder {
  readonly #isIndexed: (text: string) => boolean;
  readonly #knownPieces: Map<string, boolean>;
  #lookedUpCount = 0;

  constructor(db: QueryConnection) {
    const find = db.raw.prepare("SELECT 1 FROM fts_block WHERE fts_block MATCH ? LIMIT 1");
    this.#isIndexed = (text) => find.get(quoteFtsText(text)) !== undefined;
    // Words have most of their pieces in common, and somebody who types asks for the same ones with each letter.
    const [pieces] = remember(db, sql`pieces`.compile(db.compose), () => [new Map<string, boolean>()]);
    this.#knownPieces = pieces!;
    if (pieces!.size > MOST_KNOWN_PIECES) pieces!.clear();
  }

  /**
   * The index knows it with the blank before it. For a single letter it doesn't, and to look through all texts for each of its
   * accents takes seconds.
   */
  findShortWord(word: string): SearchTree | undefined {
    if ([...word].length < PIECE_LENGTH - 1) return undefined;
    const forms = lettersOf(word).map(({ composed }) => composed);
    const spellings = forms
      .reduce((texts, next) => this.#combine(texts, next), [" "])
      .map((spelling) => spelling.trim())
      .filter((spelling) => spelling !== word.toLowerCase());
    if (spellings.length === 0) return undefined;
    return join(
      "any",
      spellings.map((text) => ({ kind: "term", text })),
    );
  }

  /** What a text has to hold for the index; null where none does, undefined where the index can't tell. */
  findSpellings(tree: SearchTree): string | null | undefined {
    switch (tree.kind) {
      case "term":
        return isIndexed(tree.text) ? this.#findSpellingsOfTerm(tree.text) : undefined;
      case "without":
        return this.findSpellings(tree.wanted);
      case "all":
        return this.#joinAll(tree.parts);
      default: {
        const parts = tree.parts.map((part) => this.findSpellings(part));
        if (parts.includes(undefined)) return undefined;
        return parts.filter((part) => part !== null).join(" OR ") || null;
      }
    }
  }

  /** Some words of a sentence lead to few texts already. */
  #joinAll(parts: readonly SearchTree[]): string | null | undefined {
    const costOf = (part: SearchTree) =>
      part.kind === "term" && isIndexed(part.text)
        ? findFirstPiece(lettersOf(part.text)).formCount
        : MANY_FORMS;
    const found: string[] = [];
    for (const part of parts.toSorted((one, other) => costOf(one) - costOf(other))) {
      if (found.length > 0 && !this.#mayLookUp(costOf(part))) break;
      const spellings = this.findSpellings(part);
      if (spellings === null) return null;
      if (spellings) found.push(`(${spellings})`);
    }
    return found.join(" AND ") || undefined;
  }

  /** Begins with the piece that has the fewest forms, and goes on to both ends as far as it takes no wait. */
  #findSpellingsOfTerm(term: string): string | null {
    const letters = lettersOf(term);
    const { start } = findFirstPiece(letters);
    const end = start + PIECE_LENGTH;
    const piece = letters.slice(start, end);
    // A text keeps most accents either with their letters or behind them.
    const first = [piece.map(({ composed }) => composed), piece.map(({ decomposed }) => decomposed)];
    const begun = first.flatMap((forms) => forms.reduce((texts, next) => this.#combine(texts, next), [""]));
    let spellings = [...new Set(begun)];
    for (const { composed, decomposed } of letters.slice(end)) {
      if (!this.#mayLookUp(spellings.length * decomposed.length)) break;
      spellings = this.#combine(spellings, [...composed, ...decomposed]);
    }
    for (const { composed, decomposed } of letters.slice(0, start).toReversed()) {
      if (!this.#mayLookUp(spellings.length * decomposed.length)) break;
      spellings = this.#combine([...composed, ...decomposed], spellings);
    }
    return spellings.map(quoteFtsText).join(" OR ") || null;
  }

  /** What the index knows of them. */
  #combine(beginnings: readonly string[], ends: readonly string[]): string[] {
    const texts = beginnings.flatMap((beginning) => ends.map((end) => beginning + end));
    return [...new Set(texts)].filter((text) => this.#isKnown(text));
  }

  /** Most spellings fail at their ends already, which many of them have in common. */
  #isKnown(text: string): boolean {
    const letters = [...text];
    if (letters.length < PIECE_LENGTH) return true;
    const ends = [letters.slice(0, PIECE_LENGTH), letters.slice(-PIECE_LENGTH)];
    const isPossible = ends.every((end) => this.#isKnownPiece(end.join("")));
    return isPossible && (letters.length === PIECE_LENGTH || this.#isIndexed(text));
  }

  #isKnownPiece(piece: string): boolean {
    const remembered = this.#knownPieces.get(piece);
    if (remembered !== undefined) return remembered;
    this.#lookedUpCount += 1;
    const known = this.#isIndexed(piece);
    this.#knownPieces.set(piece, known);
    return known;
  }

  #mayLookUp(formCount: number): boolean {
    return formCount <= FEW_FORMS || this.#lookedUpCount + formCount <= MANY_FORMS;
  }
}

const lettersOf = (term: string): AccentedForms[] => Array.from(withoutAccents(term), accentedFormsOf);

/** The three letters with the fewest accented forms. */
function findFirstPiece(letters: readonly AccentedForms[]): {
  readonly start: number;
  readonly formCount: number;
} {
  const starts = Array.from({ length: letters.length - PIECE_LENGTH + 1 }, (_, start) => ({
    start,
    formCount: letters
      .slice(start, start + PIECE_LENGTH)
      .reduce((count, { composed }) => count * composed.length, 1),
  }));
  return starts.reduce((best, piece) => (piece.formCount < best.formCount ? piece : best));
}
