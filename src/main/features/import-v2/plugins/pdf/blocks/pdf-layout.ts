import type { PdfTextLine } from "../../../shared/pdf/pdf-text-line.ts";

const MOST_TYPICAL_GAP = 80;
const PARAGRAPH_GAPS = 1.6;
const PARAGRAPH_HEIGHTS = 1.3;
/** Of lines around one, those that tell how far lines reach there. A page can have several columns. */
const NEIGHBOURS = 12;
/** Long addresses reach into the margin. */
const USUAL_END = 0.9;
/** What is smaller than the text above it is a footnote or code, what is larger a title. */
const MOST_OTHER_HEIGHT = 0.08;
const INDENT_TOLERANCE = 2;
/** Of the width of a line: behind a sentence, and within one, where some documents keep the lines of an older layout. */
const MOST_BLANK = { behindSentence: 0.15, withinSentence: 0.3 };
// These are written without spaces, and their lines end anywhere.
const FIRST_WORD = /^(?:[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]|\S+)/u;
const RIGHT_TO_LEFT = /[\p{sc=Hebrew}\p{sc=Arabic}]/u;

/** How the lines of a document stand to each other. */
export class PdfLayout {
  readonly #lines: readonly PdfTextLine[];
  readonly #places: ReadonlyMap<PdfTextLine, number>;
  readonly #typicalGap: number | undefined;

  constructor(lines: readonly PdfTextLine[]) {
    this.#lines = lines;
    this.#places = new Map(lines.map((line, index) => [line, index]));
    this.#typicalGap = computeTypicalLineGap(lines);
  }

  shouldStartNewParagraph(previous: PdfTextLine, line: PdfTextLine): boolean {
    if (previous.pageNumber !== line.pageNumber) {
      return /[.!?:;)]$/.test(previous.text.trim()) && /^[A-Z\d]/.test(line.text.trim());
    }
    const gap = gapBetween(previous, line);
    if (gap === undefined || this.#typicalGap === undefined) return false;
    const height = Math.max(previous.maxHeight ?? 0, line.maxHeight ?? 0);
    return gap > PARAGRAPH_GAPS * this.#typicalGap && (height === 0 || gap > PARAGRAPH_HEIGHTS * height);
  }

  /** Whether a line was only begun because the one above was full. */
  runsOn(previous: PdfTextLine, line: PdfTextLine): boolean {
    const isOverPage = previous.pageNumber !== line.pageNumber && endsWithinSentence(previous, line);
    if (!isOverPage && !isBelow(previous, line)) return false;
    if (this.shouldStartNewParagraph(previous, line)) return false;
    const one = previous.maxHeight ?? 0;
    const other = line.maxHeight ?? 0;
    if (Math.abs(one - other) > MOST_OTHER_HEIGHT * one) return false;
    return !RIGHT_TO_LEFT.test(line.text) && !this.#endsEarly(previous, line);
  }

  /** Whether the next word would still have had room, or the last sentence leaves much of the line blank. */
  #endsEarly(previous: PdfTextLine, line: PdfTextLine): boolean {
    const { endX } = previous;
    if (endX === undefined || line.x === undefined || line.endX === undefined) return true;
    const edge = this.#findEdge(line);
    const blank = (edge - endX) / (edge - line.x);
    if (endsWithinSentence(previous, line)) return blank > MOST_BLANK.withinSentence;
    const [word = ""] = FIRST_WORD.exec(line.text) ?? [];
    const widthPerLetter = (line.endX - line.x) / line.text.length;
    if (endX + (word.length + 1) * widthPerLetter < edge) return true;
    return endsSentence(previous) && blank > MOST_BLANK.behindSentence;
  }

  /** How far the lines around this one reach. */
  #findEdge(line: PdfTextLine): number {
    const place = this.#places.get(line)!;
    const ends = [line.endX!];
    for (const step of [-1, 1]) {
      for (let index = place; Math.abs(index - place) < NEIGHBOURS; index += step) {
        const one = this.#lines[index];
        const other = this.#lines[index + step];
        if (!one || !other || !(step > 0 ? isBelow(one, other) : isBelow(other, one))) break;
        ends.push(other.endX ?? 0);
      }
    }
    const usual = ends.sort((one, other) => one - other)[Math.floor((ends.length - 1) * USUAL_END)]!;
    return Math.max(usual, line.endX!);
  }
}

export const endsSentence = ({ text }: PdfTextLine): boolean => /[.:;!?]["”“»)]?$/.test(text);

export const endsWithinSentence = (line: PdfTextLine, next: PdfTextLine): boolean =>
  !endsSentence(line) && /^\p{Ll}/u.test(next.text);

export function beginsLeftOf({ x: own = 0 }: PdfTextLine, { x = 0 }: PdfTextLine): boolean {
  return own < x - INDENT_TOLERANCE;
}

/** In the same column. */
function isBelow(upper: PdfTextLine, lower: PdfTextLine): boolean {
  return upper.pageNumber === lower.pageNumber && (upper.y ?? 0) > (lower.y ?? Number.POSITIVE_INFINITY);
}

/** That of lines within a paragraph, which are most. */
function computeTypicalLineGap(lines: readonly PdfTextLine[]): number | undefined {
  const gaps = lines.flatMap((line, index) => {
    const previous = lines[index - 1];
    const gap = previous?.pageNumber === line.pageNumber ? gapBetween(previous, line) : undefined;
    return gap !== undefined && gap > 0 && gap < MOST_TYPICAL_GAP ? gap : [];
  });
  return Float64Array.from(gaps).sort()[Math.floor((gaps.length - 1) * 0.25)];
}

function gapBetween({ y: one }: PdfTextLine, { y: other }: PdfTextLine): number | undefined {
  return one === undefined || other === undefined ? undefined : Math.abs(one - other);
}
