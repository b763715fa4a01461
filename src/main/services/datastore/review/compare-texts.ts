/*
 * Splits the difference between two texts into pieces that are old, new or the same. compareTexts
 * first sets aside what both have in common at their start and end, moved to word borders. The
 * middles are then aligned by words, or by sentences when they are long, in which case each
 * differing stretch goes through compareTexts again. Finally tidy joins the pieces, which until
 * then may be empty or split. Without the new pieces the result is the old text, and without the
 * old ones the fresh text.
 */
import { alignSequences } from "./align-sequences.ts";
import type { TextPart } from "./text-part.ts";

type Piece = Exclude<TextPart, { kind: "gap" }>;

/** More are no longer compared, but shown as replaced: nobody reads so many differences. */
const MOST_WORD_EDITS = 800;
const MOST_SENTENCE_EDITS = 600;
/** Longer stretches are compared sentence by sentence first. */
const MOST_CHARS_BY_WORD = 30_000;
/** Enough to find the border of the word that a position stands in. */
const WORD_REACH_CHARS = 64;

/**
 * Spaces and punctuation are segments too, so the segments joined give the text again.
 */
const words = new Intl.Segmenter(undefined, { granularity: "word" });

/** Tells what of a text has gone, come and stayed, by words of whatever language. */
export function compareTexts(old: string, fresh: string): Piece[] {
  // "The cat sat." and "The cats sat." share 7 characters, but in the second that position cuts
  // "cats", so the start goes back to 4.
  const start = wordStart(old, fresh, commonStart(old, fresh));
  // Looks only at what is left after the start, or both could claim the same characters: of "a a"
  // and "a" the single "a" would count twice.
  const end = commonEnd(old.slice(start), fresh.slice(start));
  const oldMiddle = old.slice(start, old.length - end);
  const newMiddle = fresh.slice(start, fresh.length - end);
  return tidy([
    { kind: "same", text: fresh.slice(0, start) },
    ...compareMiddles(oldMiddle, newMiddle),
    { kind: "same", text: fresh.slice(fresh.length - end) },
  ]);
}

function compareMiddles(old: string, fresh: string): Piece[] {
  if (!old || !fresh) return replaced(old, fresh);
  if (Math.max(old.length, fresh.length) <= MOST_CHARS_BY_WORD) {
    return align(splitIntoWords(old), splitIntoWords(fresh), MOST_WORD_EDITS, replaced);
  }
  const oldSentences = splitIntoSentences(old);
  const newSentences = splitIntoSentences(fresh);
  // With a single sentence on one side there is nothing smaller to align by.
  if (oldSentences.length === 1 || newSentences.length === 1) return replaced(old, fresh);
  // A stretch as long as the whole old text means that no sentence stayed. Comparing it again
  // would get no further; any other stretch is shorter than before, so the recursion ends.
  return align(oldSentences, newSentences, MOST_SENTENCE_EDITS, (oldStretch, newStretch) =>
    oldStretch.length === old.length
      ? replaced(oldStretch, newStretch)
      : compareTexts(oldStretch, newStretch),
  );
}

function align(
  old: readonly string[],
  fresh: readonly string[],
  mostEdits: number,
  compare: (old: string, fresh: string) => Piece[],
): Piece[] {
  const runs = alignSequences(old, fresh, mostEdits);
  if (!runs) return replaced(old.join(""), fresh.join(""));
  let x = 0;
  let y = 0;
  // Both positions move past a run, each by its own share: after 1 removed, 2 added and 3 the
  // same, x has grown by 4 and y by 5.
  return runs.flatMap(({ removed, added, same }) => {
    const oldText = old.slice(x, x + removed).join("");
    const newText = fresh.slice(y, y + added).join("");
    const stayed = fresh.slice(y + added, y + added + same).join("");
    x += removed + same;
    y += added + same;
    return [...compare(oldText, newText), { kind: "same" as const, text: stayed }];
  });
}

const replaced = (old: string, fresh: string): Piece[] => [
  { kind: "old", text: old },
  { kind: "new", text: fresh },
];

/** A change whose words have only spaces between them reads as one. */
function tidy(pieces: readonly Piece[]): Piece[] {
  const tidied: Piece[] = [];
  let change = { old: "", new: "" };
  // Puts the old text before the new one, however many pieces they were gathered from, and drops
  // an empty side.
  const endChange = () => {
    tidied.push(...replaced(change.old, change.new).filter(({ text }) => text));
    change = { old: "", new: "" };
  };
  for (const [index, { kind, text }] of pieces.entries()) {
    // An empty piece that stayed doesn't end a change, so changes on both sides of it become one.
    if (kind !== "same") change[kind] += text;
    else if (text) {
      const isBetween = Boolean(change.old && change.new) && index < pieces.length - 1;
      // From "one two" to "uno dos" the space goes to both sides, which gives one change instead
      // of two. A line break keeps them apart.
      if (isBetween && /^[^\S\n]+$/.test(text) && hasChangeAfter(pieces, index)) {
        change = { old: change.old + text, new: change.new + text };
        continue;
      }
      endChange();
      const last = tidied.at(-1);
      if (last?.kind === "same") tidied[tidied.length - 1] = { kind, text: last.text + text };
      else tidied.push({ kind, text });
    }
  }
  endChange();
  return tidied;
}

function hasChangeAfter(pieces: readonly Piece[], index: number): boolean {
  // Spaces are taken in only if words are replaced after them, not merely removed or added.
  const next = pieces.slice(index + 1, index + 4).filter(({ text }) => text);
  return next[0]?.kind === "old" && next[1]?.kind === "new";
}

function commonStart(old: string, fresh: string): number {
  const most = Math.min(old.length, fresh.length);
  let length = 0;
  while (length < most && old.charCodeAt(length) === fresh.charCodeAt(length)) length += 1;
  return length;
}

/** Ends with a whole word in both texts. */
function commonEnd(old: string, fresh: string): number {
  const most = Math.min(old.length, fresh.length);
  let length = 0;
  while (
    length < most &&
    old.charCodeAt(old.length - 1 - length) === fresh.charCodeAt(fresh.length - 1 - length)
  ) {
    length += 1;
  }
  if (length === 0 || (length === old.length && length === fresh.length)) return length;
  // Moving the border to the next word makes the common end shorter, so the smaller of both
  // lengths cuts no word in either text.
  const next = (text: string) => text.length - wordBorder(text, text.length - length, "next");
  return Math.min(next(old), next(fresh));
}

function wordStart(old: string, fresh: string, position: number): number {
  if (position === old.length && position === fresh.length) return position;
  return Math.min(wordBorder(old, position, "previous"), wordBorder(fresh, position, "previous"));
}

/** The nearest place at or before a position, or at or after it, where no word is cut. */
export function wordBorder(text: string, position: number, side: "previous" | "next"): number {
  if (position <= 0 || position >= text.length) return Math.min(Math.max(position, 0), text.length);
  // Segments a small window instead of the whole text, which may be very long. The position lies
  // inside it, so a segment is found.
  const from = Math.max(position - WORD_REACH_CHARS, 0);
  const window = text.slice(from, position + WORD_REACH_CHARS);
  const { index, segment } = words.segment(window).containing(position - from)!;
  if (from + index === position) return position;
  return side === "previous" ? from + index : from + index + segment.length;
}

const splitIntoWords = (text: string): string[] => Array.from(words.segment(text), ({ segment }) => segment);

/**
 * The lookbehind takes no characters away, so each mark stays with its sentence and the parts
 * joined give the text again.
 */
const splitIntoSentences = (text: string): string[] => text.split(/(?<=[\n.!?。！？।])/);
