import type { PdfTextItem } from "./pdf-text-item.ts";

const FROM_RIGHT = /[\p{sc=Hebrew}\p{sc=Arabic}]/u;
const LETTERS_FROM_RIGHT = /(?=\p{L})[\p{sc=Hebrew}\p{sc=Arabic}]/gu;
const LETTERS = /\p{L}/gu;
const LETTER = /[\p{L}\p{M}]/u;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;
const BRACKETS = "()[]{}<>«»";

/** The pieces of a line in the order in which people read them. */
export function orderItems(items: readonly PdfTextItem[], isFromRight: boolean): readonly PdfTextItem[] {
  if (isFromRight) return orderFromRight(items);
  // Signs above letters are drawn before or behind them, and stay there.
  const isInOrder = items.every((item, index) => index === 0 || !(middleOf(item) < items[index - 1]!.x!));
  return isInOrder ? items : items.toSorted((one, other) => one.x! - other.x!);
}

/** Whether most letters are Hebrew or Arabic. On a page of such, a line that begins on the right may have a long Latin name. */
export function isReadFromRight(items: readonly PdfTextItem[], isPageFromRight = false): boolean {
  if (!items.some(({ text }) => FROM_RIGHT.test(text))) return false;
  if (isPageFromRight && beginsOnRight(items)) return true;
  const text = items.map((item) => item.text).join("");
  return count(text, LETTERS_FROM_RIGHT) > count(text, LETTERS) / 2;
}

function beginsOnRight(items: readonly PdfTextItem[]): boolean {
  const written = items.filter(({ text }) => LETTER.test(text));
  return FROM_RIGHT.test(
    written.reduce((one, other) => (middleOf(other) > middleOf(one) ? other : one)).text,
  );
}

const count = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0;

const middleOf = ({ x = Number.NaN, width = 0 }: PdfTextItem): number => x + width / 2;

function orderFromRight(items: readonly PdfTextItem[]): PdfTextItem[] {
  const ordered = items.toSorted((one, other) => middleOf(other) - middleOf(one));
  const runs = splitRuns(ordered, (one, other) => FROM_RIGHT.test(one.text) === FROM_RIGHT.test(other.text));
  return runs.flatMap((run) => {
    if (FROM_RIGHT.test(run[0]!.text)) return run;
    if (run.some(({ text }) => LETTER.test(text))) return turnAround(run);
    // Of "900 - 1000", the first number stands on the right. A number in several pieces is one all the same.
    return splitRuns(run, (one, other) => one.isWhitespace === other.isWhitespace).flatMap(turnAround);
  });
}

function splitRuns(
  items: readonly PdfTextItem[],
  belongTogether: (one: PdfTextItem, other: PdfTextItem) => boolean,
): PdfTextItem[][] {
  const runs: PdfTextItem[][] = [];
  for (const item of items) {
    const last = runs.at(-1);
    if (last && belongTogether(last.at(-1)!, item)) last.push(item);
    else runs.push([item]);
  }
  return runs;
}

/** Latin words and numbers are read from the left. What stands around them belongs to the text from the right. */
function turnAround(run: readonly PdfTextItem[]): PdfTextItem[] {
  const first = run.findIndex(({ text }) => LETTER_OR_DIGIT.test(text));
  if (first < 0) return run.map(mirror);
  const end = run.findLastIndex(({ text }) => LETTER_OR_DIGIT.test(text)) + 1;
  return [
    ...run.slice(0, first).map(mirror),
    ...run.slice(first, end).reverse(),
    ...run.slice(end).map(mirror),
  ];
}

/** What opens a bracket on the page closes it for whoever reads from the right. */
const mirror = (item: PdfTextItem): PdfTextItem => ({
  ...item,
  text: item.text.replace(/[()[\]{}<>«»]/g, (sign) => BRACKETS[BRACKETS.indexOf(sign) ^ 1]!),
});
