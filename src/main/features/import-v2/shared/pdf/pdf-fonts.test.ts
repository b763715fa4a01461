/*
 * Feeds PdfFonts the texts of one troubled font beside those of a clean one, and checks what can
 * still be read of each. The clean font keeps the troubled one from being the document's sole
 * font, which decides whether lost letters are reported.
 */
import { expect, it } from "vitest";
import { PdfFonts } from "./pdf-fonts.ts";

const LETTERS = "Nothing is lost, nothing is leaked, and it is a pleasure to use.";

// In the second case, 5 of 24 characters are the same control, so it counts as the blank. In the
// third, 1 control among 56 characters is too rare for a blank and is simply dropped.
it.each([
  ["without letters", ["\u0001\u0002\u0003 \u0004a"], [""], true],
  [
    "without its blanks",
    ["We\u0003pay\u0003on\u0003the\u0003first\u0003day."],
    ["We pay on the first day."],
    false,
  ],
  ["without a single letter", [LETTERS, "o\u000ece"], [LETTERS, "oce"], false],
  ["that draws the points of a list", ["\u0001", "\u0001"], ["", ""], false],
])("reads what it can of a font %s", (_, texts, readable, isLost) => {
  const fonts = new PdfFonts();
  const itemOf = (fontName: string, text: string) => ({ fontName, text, hasEol: false, isWhitespace: false });
  fonts.note(itemOf("Other", LETTERS));
  // Every text is noted before the first is read, because the verdict on a font rests on its
  // totals.
  const items = texts.map((text) => fonts.note(itemOf("Broken", text)));
  expect(fonts.sayAllLetters).toBe(false);
  expect(items.map((item) => fonts.read(item).text)).toEqual(readable);
  expect(fonts.read(itemOf("Other", LETTERS)).text).toBe(LETTERS);
  expect(fonts.hasUnreadableText).toBe(isLost);
});
