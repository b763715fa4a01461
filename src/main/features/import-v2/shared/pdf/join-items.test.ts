/*
 * Checks in which order and with which blanks and signs `joinItems` puts the pieces of a line
 * together. A case gives its pieces in the order in which they were drawn, which may differ from
 * their places on the page. The first table reads from the left; the second tells `joinItems` that
 * the page is read from the right.
 */
import { expect, it } from "vitest";
import { joinItems } from "./join-items.ts";

/**
 * Without `y` and `height`, a piece stands on the base line at 0 and is 10 high.
 */
type Piece = readonly [text: string, x: number, y?: number, height?: number];

/** Each letter is 5 wide. */
const read = (pieces: readonly Piece[], isPageFromRight = false) =>
  joinItems(
    pieces.map(([text, x, y = 0, height = 10]) => {
      // Blanks get a height of 0, so they can't serve as a measure for the text beside them.
      const isWhitespace = text.trim() === "";
      return {
        text,
        x,
        y,
        width: 5 * text.length,
        height: isWhitespace ? 0 : height,
        hasEol: false,
        isWhitespace,
      };
    }),
    isPageFromRight,
  );

it.each<[string, readonly Piece[], string]>([
  [
    "an amount that was drawn first",
    [
      ["900", 200],
      ["Rent", 0],
      ["", 0, -20],
    ],
    "Rent 900",
  ],
  [
    "text that is printed twice",
    [
      ["Total:", 0],
      [" ", 30],
      ["900", 35],
      [" ", 50],
      ["900", 35.4],
    ],
    "Total: 900 ",
  ],
  [
    "text that is printed twice within a line",
    [
      ["Total: 900", 0],
      ["900 EUR", 35.4],
    ],
    "Total: 900 EUR",
  ],
  [
    "text that is printed again behind the whole line",
    [
      ["Total: 900 EUR", 0],
      ["900", 35.4],
    ],
    "Total: 900 EUR",
  ],
  [
    "equal digits near each other",
    [
      ["1", 0],
      ["1", 2.5],
    ],
    "11",
  ],
  [
    "a sign above the letter that follows",
    [
      ["´", 1],
      ["e", 0],
      ["t", 5],
    ],
    "´et",
  ],
  [
    "raised digits",
    [
      ["12", 0],
      ["99", 10, 4, 7],
      [" today", 20],
    ],
    "12^99 today",
  ],
  [
    "raised digits with signs behind them",
    [
      ["900", 0],
      ["1)", 15, 4, 7],
      [" ", 25],
      ["12", 30],
      ["99*", 40, 4, 7],
    ],
    "900^1) 12^99*",
  ],
  [
    "a raised sign of its own",
    [
      ["10", 0],
      ["−", 10, 4, 7],
      ["3", 15, 4, 7],
      ["g", 20],
    ],
    "10^−3g",
  ],
  [
    "the sign of a footnote before a number",
    [
      ["1", 0, 4, 7],
      ["900", 5],
    ],
    "^1 900",
  ],
  [
    "raised digits behind a letter",
    [
      ["85 m", 0],
      ["2", 20, 4, 7],
      [" x", 25],
      ["2", 35, 4, 7],
      ["3", 40],
    ],
    "85 m2 x2 3",
  ],
  [
    "lowered digits",
    [
      ["H", 0],
      ["2", 5, -3, 7],
      ["O", 10],
    ],
    "H2O",
  ],
  [
    "a large initial",
    [
      ["O", 0, 0, 30],
      ["nce", 5, 8],
    ],
    "Once",
  ],
])("reads %s", (_, pieces, text) => {
  expect(read(pieces)).toBe(text);
});

// Words run from the highest `x` to the lowest, but numbers and Latin names keep their inner
// order: "Acme" at 30 comes before "Windows" at 55. Brackets are mirrored, so the ")" at 20 is
// read first, as "(". The last case stays in order from the left although the page is read from
// the right.
it.each<[string, readonly Piece[], string]>([
  [
    "numbers",
    [
      ["שקל", 0],
      [" ", 15],
      ["1000", 20],
      [" ", 40],
      ["-", 45],
      [" ", 50],
      ["900", 55],
      [" ", 70],
      ["שכר:", 75],
    ],
    "שכר: 900 - 1000 שקל",
  ],
  [
    "a long Latin name, and brackets",
    [
      ["(", 0],
      ["בית", 5],
      [")", 20],
      [" ", 25],
      ["Acme", 30],
      [" ", 50],
      ["Windows", 55],
      [" ", 90],
      ["11", 95],
      ["דגם", 110],
    ],
    "דגם Acme Windows 11 (בית)",
  ],
  [
    "the printed forms of letters",
    [
      ["ﻦ", 0],
      ["ﹾ", -2],
      ["ﻣ", 5],
    ],
    "منْ",
  ],
  [
    "a line in another language",
    [
      ["The word ", 0],
      ["שלום", 45],
      [" means peace", 65],
    ],
    "The word שלום means peace",
  ],
])("reads %s on a page that is read from the right", (_, pieces, text) => {
  expect(read(pieces, true)).toBe(text);
});
