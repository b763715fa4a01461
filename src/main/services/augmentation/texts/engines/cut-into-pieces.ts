import { type TextLimit, takeWithin } from "../../../../libs/estimate-tokens.ts";

export interface TextPiece {
  readonly text: string;
  /** The blank that stands between it and the next one. */
  readonly gap: string;
}

/** Where a piece may end, the best places first: paragraphs, sentences, lines, words. */
const ENDS: readonly RegExp[] = [
  /\S(?=[^\S\n]*\n[^\S\n]*\n)/g,
  /[.!?…。！？]["'”’»)\]」』）]*(?=[^\S\n]*\n)/g,
  /[.!?…]["'”’»)\]]*(?=\s)|[。！？]["”’」』）]*/g,
  /\S(?=[^\S\n]*\n)/g,
  /\S(?=\s)/g,
];

/** Cuts a text that begins with no blank. Its pieces and their gaps, one after the other, are the whole of it. */
export function cutIntoPieces(text: string, limit: TextLimit): TextPiece[] {
  const pieces: TextPiece[] = [];
  let start = 0;
  while (start < text.length) {
    const room = takeWithin(text, limit, start);
    const end = start + (start + room.length < text.length ? findEnd(room) : room.length);
    const next = findNextWord(text, end);
    pieces.push({ text: text.slice(start, end), gap: text.slice(end, next) });
    start = next;
  }
  return pieces;
}

function findEnd(room: string): number {
  for (const end of ENDS) {
    const last = [...room.matchAll(end)].at(-1);
    if (last) return last.index + last[0].length;
  }
  return room.length;
}

function findNextWord(text: string, from: number): number {
  const word = /\S/g;
  word.lastIndex = from;
  return word.exec(text)?.index ?? text.length;
}
