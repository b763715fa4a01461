import { isReadFromRight, orderItems } from "./order-items.ts";
import { type PdfTextItem, shouldInsertSyntheticSpace } from "./pdf-text-item.ts";

// Of the height of the text beside it. What is smaller or higher by less only has another font.
const MOST_HEIGHT_OF_RAISED = 0.95;
const LEAST_RISE = 0.1;
const MOST_OFFSET = 0.1;
// Letters differ in their widths.
const MOST_DEVIATION = 0.45;
/** With what follows them, as in "12⁹⁹*" and "900¹⁾". */
const DIGITS = /^[-−+]?\d\P{L}*$/u;
const SIGN = /^[-−+]$/;
/** Behind one, nobody takes raised digits for a part of a number, and people look for "85 m2". */
const ENDS_WITH_LETTER = /\p{L}\p{M}*$/u;
// Fonts have several forms of a letter, by where in its word it stands. As a letter of its own, each of them is the same.
const PRINTED_FORMS = /[\uFB1D-\uFDFF\uFE70-\uFEFC]/g;

/** The text of a line as it stands on the page, in whatever order its pieces were drawn. */
export function joinItems(items: readonly PdfTextItem[], isPageFromRight = false): string {
  const isFromRight = isReadFromRight(items, isPageFromRight);
  // An end of line has the place of what follows it.
  const ordered = orderItems(
    items.filter(({ text }) => text !== ""),
    isFromRight,
  );
  const text = joinPieces(ordered.flatMap((item, index) => withoutRepetition(item, ordered[index - 1])));
  return isFromRight ? toLetters(text) : text;
}

function joinPieces(pieces: readonly PdfTextItem[]): string {
  let text = "";
  /** Beside which digits may be raised. */
  let base = pieces[1];
  let wasRaised = false;
  for (const [index, item] of pieces.entries()) {
    const previous = pieces[index - 1];
    const hasGap = previous !== undefined && isApart(previous, item);
    const isAttached = !hasGap && !previous?.isWhitespace;
    if (previous && !wasRaised) base = previous;
    const isRaised = isAttached && hasDigits(item, pieces[index + 1]) && standsHigher(item, base);
    // The sign of a footnote is no part of the number behind it.
    const isNextNumber = wasRaised && !isRaised && isAttached && /^\d/.test(item.text);
    const needsSign = isRaised && !wasRaised && !ENDS_WITH_LETTER.test(text);
    text += (hasGap || isNextNumber ? " " : "") + (needsSign ? "^" : "") + item.text;
    wasRaised = isRaised;
  }
  return text;
}

/** Some programs print a text twice to make it bold. The piece that does so may begin before that text, or go on behind it. */
function withoutRepetition(item: PdfTextItem, previous: PdfTextItem | undefined): PdfTextItem[] {
  const { text, x = Number.NaN, y, width = Number.NaN, height = 0 } = item;
  const most = MOST_OFFSET * height;
  const end = previous ? endOf(previous) : Number.NaN;
  if (!previous || item.isWhitespace || !(x < end && distance(y, previous.y) < most)) return [item];
  const isWithin = text.length > 1 && x > previous.x! - most && x + width < end + most;
  if (isWithin && previous.text.includes(text)) return [];
  const repeated = countRepeated(text, previous.text);
  // Narrow letters stand near each other.
  const covered = (text.length * (end - x)) / width;
  if (repeated === 0 || !(distance(covered, repeated) < MOST_DEVIATION * repeated)) return [item];
  const rest = text.slice(repeated);
  return rest === "" ? [] : [{ ...item, text: rest, x: end, width: x + width - end }];
}

/** With how many of its letters the text before ends. */
function countRepeated(text: string, before: string): number {
  let count = Math.min(text.length, before.length);
  while (!before.endsWith(text.slice(0, count))) count -= 1;
  return count;
}

const distance = (one = Number.NaN, other = Number.NaN): number => Math.abs(one - other);

function isApart(previous: PdfTextItem, item: PdfTextItem): boolean {
  const [left, right] = (previous.x ?? 0) < (item.x ?? 0) ? [previous, item] : [item, previous];
  return shouldInsertSyntheticSpace(previous, item, (right.x ?? Number.NaN) - endOf(left));
}

const endOf = ({ x = Number.NaN, width = Number.NaN }: PdfTextItem): number => x + width;

/** They alone would be taken for a part of the number before them. Their sign can be a piece of its own. */
const hasDigits = ({ text }: PdfTextItem, next: PdfTextItem | undefined): boolean =>
  DIGITS.test(text) || (SIGN.test(text) && DIGITS.test(next?.text ?? ""));

function standsHigher(item: PdfTextItem, base: PdfTextItem | undefined): boolean {
  const { height = 0, y = 0 } = base ?? {};
  return (item.height ?? height) < MOST_HEIGHT_OF_RAISED * height && (item.y ?? y) > y + LEAST_RISE * height;
}

const toLetters = (text: string): string =>
  text
    .replace(PRINTED_FORMS, (form) => form.normalize("NFKC"))
    // Printed by itself, a sign above a letter has a blank below it.
    .replace(/ (?=\p{M})/gu, "");
