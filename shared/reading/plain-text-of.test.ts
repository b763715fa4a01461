/*
 * Checks that plain text loses the raised signs of footnotes but keeps other raised digits, and
 * that the cells of a row stay apart.
 */
import { expect, it } from "vitest";
import { plainTextOf } from "./plain-text-of.ts";

const raise = (range: string, attributes = {}) => ({ type: "superscript", range, attributes });

it("leaves out what only leads to a footnote", () => {
  const text = "\uFFFC500 m21 for 90 euros2";
  // Ranges count the marker as character 0, so the 2 of "m2" stands at 6. The last sign comes
  // first here, so the result depends on sorting.
  const marks = [
    raise("[21..22)", { footnote: "b" }),
    { type: "strong", range: "[1..4)", attributes: {} },
    raise("[6..7)"),
    raise("[7..8)"),
    { type: "link", range: "[7..8)", attributes: { url: "kestrune://internal/1/block/lease%23note%3A1" } },
  ];
  expect(plainTextOf({ text, marks })).toBe("500 m2 for 90 euros");
});

it("sets the cells of a table apart", () => {
  const blocks = ["table", "table_row", "table_cell", "table_cell", "table_row", "table_cell", "table_cell"];
  const text = "\uFFFC\uFFFC\uFFFCItem 1\uFFFC3 euros\uFFFC\uFFFCItem 2\uFFFC6 euros";
  const plain = plainTextOf({ text, blocks: blocks.map((type) => ({ type })) });
  expect(plain.replace(/\s+/g, " ")).toBe("Item 1 | 3 euros Item 2 | 6 euros");
});
