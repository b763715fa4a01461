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

/** The longest piece within the limit that begins at `start`, where no blank stands. */
export function takePiece(text: string, limit: TextLimit, start: number): TextPiece {
  const room = takeWithin(text, limit, start);
  const end = start + (start + room.length < text.length ? findEnd(room) : room.length);
  return { text: text.slice(start, end), gap: text.slice(end, findNextWord(text, end)) };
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
