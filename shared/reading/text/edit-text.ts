import { type AnnotatedText, moveMark } from "../annotated-text.ts";

/** Other words for a part of a text. */
export interface Edit {
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

/** Puts them there, in the order of their places. What is marked stays so. */
export function editText(read: AnnotatedText, edits: readonly Edit[]): AnnotatedText {
  if (edits.length === 0) return read;
  const marks = read.marks.map((mark) => moveMark(mark, (place) => move(place, edits)));
  return { ...read, text: applyEdits(read.text, edits), marks };
}

function move(place: number, edits: readonly Edit[]): number {
  let moved = place;
  for (const { start, end, text } of edits) {
    if (place >= end) moved += text.length - (end - start);
    else if (place > start) moved -= place - start;
  }
  return moved;
}

/** In the order of their places. */
export function applyEdits(text: string, edits: readonly Edit[]): string {
  let edited = "";
  let from = 0;
  for (const edit of edits) {
    edited += text.slice(from, edit.start) + edit.text;
    from = edit.end;
  }
  return edited + text.slice(from);
}
