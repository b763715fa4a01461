/*
 * Checks how raw pdf.js items become PdfTextItem values, when a space is put between two
 * neighbours, and how items are gathered into lines with their measures. Items are made by hand,
 * so places, widths and heights can sit right at the limits that the code compares with.
 */
import { describe, expect, it } from "vitest";
import { normalizeTextItem, type PdfTextItem, shouldInsertSyntheticSpace } from "./pdf-text-item.ts";
import { buildLine, buildLines } from "./pdf-text-line.ts";

/**
 * Derives isWhitespace from the text as normalizeTextItem does, so an empty text counts as white
 * space too.
 */
function itemOf(text: string, place: Partial<PdfTextItem> = {}): PdfTextItem {
  return { text, hasEol: false, isWhitespace: text.trim() === "", ...place };
}

it("normalizes items, and drops those that say nothing", () => {
  // The last two numbers of transform are the place of the item, here x 5 and y 7.
  const place = { dir: "ltr", width: 3, height: 10, fontName: "F1", transform: [10, 0, 0, 10, 5, 7] };
  const normalize = (str: string, hasEOL = false) => normalizeTextItem({ ...place, str, hasEOL });
  const common = { x: 5, y: 7, width: 3, height: 10, fontName: "F1" };
  expect(normalize("a \t\n b")).toEqual({ ...common, text: "a b", hasEol: false, isWhitespace: false });
  expect(normalize("\n")).toEqual({ ...common, text: " ", hasEol: false, isWhitespace: true });
  // An empty item that ends a line has to stay, or the next line would run into this one.
  expect(normalize("", true)).toEqual({ ...common, text: "", hasEol: true, isWhitespace: true });
  expect(normalize("")).toBeUndefined();
});

describe("two neighbours in a line", () => {
  // Ends at x 40. With a height of 10, the gap must be greater than 0.2 * 10 = 2, so a neighbour
  // at 42 gets no space and one at 45 does. Beside a height of 30 the limit is 6, and the gap of 5
  // is too small. Without heights, the limit is 1.5.
  const hello = { x: 10, width: 30, height: 10 };

  it.each([
    ["far apart", itemOf("Hello", hello), itemOf("world", { x: 45, height: 10 }), true],
    ["close together", itemOf("Hello", hello), itemOf("world", { x: 41, height: 10 }), false],
    ["exactly at the threshold", itemOf("Hello", hello), itemOf("world", { x: 42, height: 10 }), false],
    ["beside a taller one", itemOf("Hello", hello), itemOf("world", { x: 45, height: 30 }), false],
    ["without a height", itemOf("a", { x: 0, width: 5 }), itemOf("b", { x: 7 }), true],
    ["without a place", itemOf("Hello", hello), itemOf("world"), false],
    ["with a space", itemOf("Hello ", hello), itemOf("world", { x: 60 }), false],
    ["before a closing sign", itemOf("Hello", hello), itemOf(")", { x: 60 }), false],
    ["behind an opening sign", itemOf("#", hello), itemOf("1", { x: 60 }), false],
  ])("are told apart, %s", (_, previous, next, isSpaced) => {
    expect(shouldInsertSyntheticSpace(previous, next)).toBe(isSpaced);
  });
});

it("describes a line by its first item that shows", () => {
  // The blank comes first but gives neither place nor font. The gap of 10 between the words
  // exceeds 0.2 * 20 = 4, hence the space in "Big news", and the line ends at 50 + 30 = 80.
  const items = [
    itemOf(" ", { x: 1, y: 2, fontName: "F1" }),
    itemOf("Big", { x: 10, y: 3, width: 30, height: 20, fontName: "F2" }),
    itemOf("news", { x: 50, y: 3, width: 30, height: 10, fontName: "F3" }),
  ];
  expect(buildLine(4, items)).toEqual({
    pageNumber: 4,
    text: "Big news",
    textItemCount: 2,
    characterCount: 8,
    wordCount: 2,
    x: 10,
    endX: 80,
    y: 3,
    maxHeight: 20,
    fontName: "F2",
  });
});

it("keeps upright text together", () => {
  // "ed" lies 40 higher, just the width of "Number", and at the same x, so it goes on upright.
  // "Below" lies 60 away from "ed", whose width is 12, and so begins a new line.
  const items = [
    itemOf("Number", { x: 20, y: 100, width: 40, height: 10 }),
    itemOf("ed", { x: 20, y: 140, width: 12, height: 10 }),
    itemOf("Below", { x: 20, y: 80, width: 30, height: 10 }),
  ];
  expect(buildLines(1, items).map(({ text }) => text)).toEqual(["Numbered", "Below"]);
});
