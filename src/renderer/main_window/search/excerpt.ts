import { findMatches } from "../content/find-matches.ts";

export interface Piece {
  readonly text: string;
  readonly isMatch: boolean;
}

const LENGTH = 240;
/** Rows of one line show hardly more. */
const IN_SIGHT = 80;
/** What is read before the first match. */
const LEAD = 48;
/** A very long text isn't looked through to its end. */
const COMPARED_MATCHES = 500;

/** Cuts a text where its matches are. */
export function markMatches(text: string, search: string): Piece[] {
  const pieces: Piece[] = [];
  let end = 0;
  for (const match of findMatches(text, search)) {
    if (match.start > end) pieces.push({ text: text.slice(end, match.start), isMatch: false });
    pieces.push({ text: text.slice(match.start, match.end), isMatch: true });
    end = match.end;
  }
  if (end < text.length) pieces.push({ text: text.slice(end), isMatch: false });
  return pieces;
}

/** The part of a text that shows most of the words searched for, from word to word. */
export function takeExcerpt(text: string, search: string): Piece[] {
  const isShort = text.length <= LENGTH;
  const match = findBestMatch(text, search);
  const from = isShort && match < IN_SIGHT ? 0 : startOfWord(text, Math.max(0, match - LEAD));
  const until = isShort ? text.length : endOfWord(text, from + LENGTH);
  const part = text.slice(from, until).replace(/\s+/g, " ").trim();
  return markMatches(`${from > 0 ? "… " : ""}${part}${until < text.length ? " …" : ""}`, search);
}

/** Where the match begins that has most other words around it. */
function findBestMatch(text: string, search: string): number {
  const matches = findMatches(text, search).slice(0, COMPARED_MATCHES);
  let best = { start: 0, words: 0 };
  for (const [index, { start }] of matches.entries()) {
    const near = new Set<string>();
    for (const match of matches.slice(index)) {
      if (match.end > start + LENGTH - LEAD) break;
      near.add(text.slice(match.start, match.end).toLowerCase());
    }
    if (near.size > best.words) best = { start, words: near.size };
  }
  return best.start;
}

/** Some writings have no blanks: then it is cut where it is. */
const WORD_SEARCH = 24;

function startOfWord(text: string, index: number): number {
  if (index === 0) return 0;
  const blank = text.slice(index, index + WORD_SEARCH).search(/\s/);
  return blank < 0 ? index : index + blank + 1;
}

function endOfWord(text: string, index: number): number {
  if (index >= text.length) return text.length;
  const blank = text.slice(index - WORD_SEARCH, index).search(/\s\S*$/);
  return blank < 0 ? index : index - WORD_SEARCH + blank;
}
