/*
 * Checks that withItemNumber puts a stored number before a text once, and leaves the text alone
 * where there is no number or it has it already.
 */
import { expect, it } from "vitest";
import { withItemNumber } from "./item-number.ts";

/**
 * Without a label the list is still there, as with a dot.
 */
const inWord = (label?: string) => ({ original: { wordAst: { type: "wordParagraph", list: { label } } } });

// "•" holds neither letter nor digit, so it is dropped, while "(a)" stays. For Apple Notes, "3."
// is taken from rawContent.
it.each([
  ["a clause in a Word document", "The rent is due", inWord("2.2"), "2.2 The rent is due"],
  ["a heading that is annotated with it", "2. Rent", inWord("2."), "2. Rent"],
  ["a dot in a Word document", "Milk", inWord(), "Milk"],
  ["an item in a PDF", "Late payments", { original: { listMarker: "(a)" } }, "(a) Late payments"],
  ["a dot in a PDF", "Milk", { original: { listMarker: "•" } }, "Milk"],
  [
    "a numbered line of Apple Notes",
    "Rest",
    { original: { paragraph_style: 102 }, rawContent: "3. Rest" },
    "3. Rest",
  ],
  ["a note from Markdown, whose text has it", "3. Rest", { blockType: "listItem", listOrder: 3 }, "3. Rest"],
  ["a text without metadata", "Rest", undefined, "Rest"],
])("puts the number before %s", (_, text, metadata, expected) => {
  expect(withItemNumber(text, metadata)).toBe(expected);
});
