/*
 * Sends fragments of a Word document through kestruneBlockParser and checks the text, blocks and
 * marks that come out, not the tree in between. parse puts the fragment at original.wordAst, where
 * the tree builder looks for it, and reduces the result to what is compared. textRun and paragraph
 * make minimal fragments, which the cases extend with their own fields.
 */
import { expect, it } from "vitest";
import { kestruneBlockParser } from "../parse-block.ts";

/**
 * The text beside the fragment is "plain", so that word in a result means that the fragment gave
 * no tree. U+FFFC becomes "|" so that placeholders can be seen in the expectations.
 */
function parse(wordAst: object, blockType = "paragraph") {
  const metadata = { datastoreId: "d", original: { wordAst }, processed_data: { blockType } };
  const { text, blocks, marks } = kestruneBlockParser("plain", "word", metadata);
  return {
    text: text.replaceAll("\uFFFC", "|"),
    blocks: blocks.map(({ type, attributes }) => [type, attributes]),
    marks: marks.map(({ type, attributes }) => [type, attributes]),
  };
}

const textRun = (text: string, formatting = {}) => ({ type: "text", text, formatting });
const paragraph = (text: string, fields = {}) => ({
  type: "wordParagraph",
  runs: [textRun(text)],
  ...fields,
});

it("shows the formatting of a text, and where a note belongs", () => {
  const runs = [
    textRun("a", { bold: true, url: "https://a.example" }),
    textRun("b", { strikethrough: true, highlight: "yellow", verticalAlign: "subscript" }),
    { type: "note", note: { label: "1", uid: "word:a#note:footnote.1" } },
  ];
  // Marks come outermost first: the link of "a" encloses its bold, and the highlight of "b" lies
  // innermost.
  expect(parse(paragraph("", { runs }))).toMatchObject({
    text: "|ab1",
    marks: [
      ["link", { url: "https://a.example" }],
      ["strong", {}],
      ["delete", {}],
      ["subscript", {}],
      ["highlight", { color: "yellow" }],
      ["superscript", {}],
      ["link", { url: "kestrune://internal/d/block/word%3Aa%23note%3Afootnote.1" }],
    ],
  });
});

// A heading carries its number in its text, while a list item keeps it as an attribute.
it.each([
  [
    { headingLevel: 2, list: { level: 0, markerType: "number", label: "1.2" } },
    "|1.2 x",
    "heading",
    { level: 2 },
  ],
  [
    { list: { level: 1, markerType: "number", order: 3, label: "c)" } },
    "|x",
    "list_item",
    { listOrder: 3, label: "c)" },
  ],
  [
    { list: { level: 0, markerType: "bullet", label: "☒" } },
    "|x",
    "list_item",
    { markerType: "checkbox", isChecked: true },
  ],
])("shows a paragraph with %j", (fields, text, type, attributes) => {
  expect(parse(paragraph("x", fields))).toMatchObject({ text, blocks: [[type, attributes]] });
});

it("shows a table as a whole, and each cell by itself", () => {
  const cell = { type: "wordTableCell", paragraphs: [paragraph("x")], text: "x", colSpan: 2 };
  const row = { type: "wordTableRow", cells: [cell], isHeaderRow: true };
  const { text, blocks } = parse({ type: "wordTable", rows: [row] }, "table");
  // Table, row, cell and paragraph put one placeholder each before the text.
  expect(text).toBe("||||x");
  expect(blocks).toMatchObject([
    ["table", { hasHeaders: true }],
    ["table_row", {}],
    ["table_cell", { colSpan: 2 }],
    ["paragraph", {}],
  ]);
  // The block type makes the difference here: as a block of its own, the row leaves its cells out.
  expect([parse(row, "table-row").text, parse(cell, "table-cell").text]).toEqual(["|", "|x"]);
});

it("shows pictures in their places, and plain text where nothing else is known", () => {
  const media = {
    assetUri: "local-asset://a",
    filename: "a.png",
    mimeType: "image/png",
    resourceUri: "res://a.png",
  };
  const formatting = { bold: true, url: "https://a.example" };
  // Bold is set as well, but the link must be the only mark.
  const { blocks, marks } = parse(paragraph("", { runs: [{ type: "media", media, formatting }] }));
  expect(blocks[1]).toMatchObject(["media", { resource_uri: "res://a.png", mediaType: "image" }]);
  expect(marks).toEqual([["link", { url: "https://a.example" }]]);
  expect(parse({ type: "wordDocument" }).text).toBe("|plain");
});
