import { isReadFromRight, orderItems } from "./order-items.ts";
import { type PdfTextItem, shouldInsertSyntheticSpace } from "./pdf-text-item.ts";

// Of the height of the text beside it. What is smaller or higher by less only has another font.
const MOST_HEIGHT_OF_RAISED = 0.95;
const LEAST_RISE = 0.1;
const MOST_OFFSET = 0.1;
const RAISED = /^[-−+]?\d[\d.,–-]*$/;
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
  const pieces = ordered.filter((item, index) => !liesOn(item, ordered[index - 1]));
  const texts = pieces.map((item, index) => {
    const previous = pieces[index - 1];
    const next = pieces[index + 1];
    if (previous && isApart(previous, item)) return ` ${item.text}`;
    if (isRaised(item, previous ?? next)) return `^${item.text}`;
    // The sign of a footnote is no part of the number behind it.
    const isBehindRaised = previous !== undefined && isRaised(previous, pieces[index - 2] ?? item);
    return isBehindRaised && /^\d/.test(item.text) ? ` ${item.text}` : item.text;
  });
  const text = texts.join("");
  return isFromRight ? toLetters(text) : text;
}

/** Some programs print a text twice to make it bold. */
function liesOn(item: PdfTextItem, other: PdfTextItem | undefined): boolean {
  if (item.text !== other?.text || item.isWhitespace) return false;
  // Narrow letters stand near each other.
  const most = MOST_OFFSET * (item.height ?? 0);
  return distance(item.x, other.x) < most && distance(item.y, other.y) < most;
}

const distance = (one = Number.NaN, other = Number.NaN): number => Math.abs(one - other);

function isApart(previous: PdfTextItem, item: PdfTextItem): boolean {
  const [left, right] = (previous.x ?? 0) < (item.x ?? 0) ? [previous, item] : [item, previous];
  return shouldInsertSyntheticSpace(previous, item, (right.x ?? Number.NaN) - endOf(left));
}

const endOf = ({ x = Number.NaN, width = Number.NaN }: PdfTextItem): number => x + width;

/** Only digits would be taken for a part of the text beside them. */
function isRaised(item: PdfTextItem, beside: PdfTextItem | undefined): boolean {
  if (!beside || beside.isWhitespace || !RAISED.test(item.text)) return false;
  const { height = 0, y = 0 } = beside;
  return (item.height ?? height) < MOST_HEIGHT_OF_RAISED * height && (item.y ?? y) > y + LEAST_RISE * height;
}

const toLetters = (text: string): string =>
  text
    .replace(PRINTED_FORMS, (form) => form.normalize("NFKC"))
    // Printed by itself, a sign above a letter has a blank below it.
    .replace(/ (?=\p{M})/gu, "");
