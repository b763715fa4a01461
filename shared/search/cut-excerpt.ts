import { findCrossedOut } from "../reading/text/find-crossed-out.ts";
import { compose, markPatternIn } from "./search-term.ts";

export interface Piece {
  readonly text: string;
  readonly isMatch: boolean;
}

export interface ExcerptSize {
  /** About how many characters to show. */
  readonly length: number;
  /** What is read before the first match. */
  readonly lead: number;
  /** Where a row shows less than the excerpt has: how many characters of a text are seen. */
  readonly inSight?: number;
}

export interface CutExcerpt {
  /** What is shown, cut where its matches are. */
  readonly pieces: readonly Piece[];
  readonly isCutBefore: boolean;
  readonly isCutAfter: boolean;
}

interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** The matches that are shown together. */
interface Passage extends TextRange {
  /** That of the rarest term. */
  readonly match: TextRange;
  readonly termCount: number;
}

/** A term that stands in more places is no rare one, and is near wherever the excerpt begins. */
const MOST_PLACES = 5000;
/** Some writings have no blanks: then the text is cut where it is. */
const LONGEST_WORD = 24;
/** A family of four takes 11 places, and more if its members have colours. */
const LONGEST_CHARACTER = 32;
const CHARACTERS = new Intl.Segmenter();

/**
 * The part of a text that tells why it was found: it shows the term that stands least often in the text, with as many of
 * the others as there is room for.
 */
export function cutExcerpt(stored: string, terms: readonly string[], size: ExcerptSize): CutExcerpt {
  const text = compose(stored);
  const patterns = terms.map((term) => new RegExp(markPatternIn(text, term), "giu"));
  const { from, until } = choosePart(text, findPassage(text, patterns, size), size);
  const isCrossedOut = findCrossedOut(text);
  const signAt = (index: number) => (isCrossedOut(index) ? [{ text: "~~", isMatch: false }] : []);
  return {
    pieces: [...signAt(from), ...cutAtMatches(text, patterns, from, until), ...signAt(until)],
    isCutBefore: from > 0,
    isCutAfter: until < text.length,
  };
}

function choosePart(text: string, { start, end, match }: Passage, { length, lead, inSight }: ExcerptSize) {
  const isShort = text.length <= length;
  const isSeen = isShort ? match.end <= (inSight ?? length) : end <= (inSight ?? lead);
  const room = Math.min((length - (end - start)) / 2, (inSight ?? length) - (match.end - start));
  const from = isSeen ? 0 : startOfWord(text, start - Math.min(lead, Math.max(0, Math.floor(room))), start);
  return { from, until: isShort ? text.length : endOfWord(text, Math.max(end, from + length), end) };
}

/** Where the rarest term stands with most of the others. */
function findPassage(text: string, patterns: readonly RegExp[], size: ExcerptSize): Passage {
  const places = patterns.map((pattern) => findPlaces(text, pattern)).filter((found) => found.length > 0);
  const [rarest = []] = places.toSorted((one, other) => one.length - other.length);
  const passed = places.map(() => 0);
  let best: Passage = { start: 0, end: 0, match: { start: 0, end: 0 }, termCount: 0 };
  for (const match of rarest) {
    const closest = places.map((found, term) => {
      while (found[passed[term]!] && found[passed[term]!]!.start <= match.start) passed[term]! += 1;
      return found.slice(Math.max(0, passed[term]! - 1), passed[term]! + 1);
    });
    const passage = widen(match, closest, size);
    if (passage.termCount > best.termCount) best = passage;
    if (best.termCount === places.length) break;
  }
  return best;
}

/** Takes in as many other terms around a match as there is room for. Of each, only the `closest` can be among them. */
function widen(
  match: TextRange,
  closest: readonly (readonly TextRange[])[],
  { length, inSight = length }: ExcerptSize,
): Passage {
  const starts = closest.flat().flatMap(({ start }) => (start <= match.start ? start : []));
  let best: Passage = { ...match, match, termCount: 1 };
  for (const start of starts.toSorted((one, other) => other - one)) {
    if (match.end > start + inSight) break;
    const shown = closest.flatMap(
      (found) => found.find((other) => other.start >= start && other.end <= start + length) ?? [],
    );
    const end = Math.max(...shown.map((each) => each.end));
    if (shown.length > best.termCount) best = { start, end, match, termCount: shown.length };
  }
  return best;
}

function findPlaces(text: string, pattern: RegExp): TextRange[] {
  const places: TextRange[] = [];
  for (const { 0: found, index: start } of text.matchAll(pattern)) {
    places.push({ start, end: start + found.length });
    if (places.length === MOST_PLACES) break;
  }
  return places;
}

function cutAtMatches(text: string, patterns: readonly RegExp[], from: number, until: number): Piece[] {
  const pieces: Piece[] = [];
  let end = from;
  for (const match of findWithin(text, patterns, from, until)) {
    if (match.start < end) continue;
    if (match.start > end) pieces.push({ text: text.slice(end, match.start), isMatch: false });
    pieces.push({ text: text.slice(match.start, match.end), isMatch: true });
    end = match.end;
  }
  if (end < until) pieces.push({ text: text.slice(end, until), isMatch: false });
  return pieces;
}

/** The matches of all terms in a part of the text, from front to back, the longer ones first. */
function findWithin(text: string, patterns: readonly RegExp[], from: number, until: number): TextRange[] {
  // Short terms are only found as words, which the characters around them tell.
  const first = Math.max(0, from - 1);
  const part = text.slice(first, until + 1);
  return patterns
    .flatMap((pattern) => findPlaces(part, pattern))
    .map(({ start, end }) => ({ start: start + first, end: end + first }))
    .filter(({ start, end }) => start >= from && end <= until)
    .toSorted((one, other) => one.start - other.start || other.end - one.end);
}

/** Goes on to the next word, but not into the match. */
function startOfWord(text: string, index: number, match: number): number {
  if (index <= 0) return 0;
  const [before] = /^\S*\s+/.exec(text.slice(index, Math.min(match, index + LONGEST_WORD))) ?? [];
  return before === undefined ? startOfCharacter(text, index) : index + before.length;
}

function endOfWord(text: string, index: number, match: number): number {
  if (index >= text.length) return text.length;
  const first = Math.max(match, index - LONGEST_WORD);
  const blank = text.slice(first, index).search(/\s+\S*$/);
  return blank < 0 ? startOfCharacter(text, index) : first + blank;
}

/** Letters with accents and drawn characters take several places, between which no text may be cut. */
function startOfCharacter(text: string, index: number): number {
  const first = Math.max(0, index - LONGEST_CHARACTER);
  const around = text.slice(first, index + LONGEST_CHARACTER);
  return first + (CHARACTERS.segment(around).containing(index - first)?.index ?? 0);
}
