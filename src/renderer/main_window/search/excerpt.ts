import { cutExcerpt, type Piece } from "../../../../shared/search/cut-excerpt.ts";
import { findMatches, termsOf } from "../content/find-matches.ts";

/** Rows of one line show hardly more than is in sight. */
const SIZE = { length: 240, lead: 48, inSight: 80 };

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

/** The part of a text that shows what was searched for, on one line. */
export function takeExcerpt(text: string, search: string): Piece[] {
  const { pieces, isCutBefore, isCutAfter } = cutExcerpt(text.trim(), termsOf(search), SIZE);
  const line = pieces.map((piece) => ({ ...piece, text: piece.text.replace(/\s+/g, " ") }));
  return [
    ...(isCutBefore ? [{ text: "… ", isMatch: false }] : []),
    ...line,
    ...(isCutAfter ? [{ text: " …", isMatch: false }] : []),
  ];
}
