/*
 * Checks the way of a table from stored bytes to texts, and from paragraphs to markdown, together
 * with the wire reader beneath. `encodeTable` makes the stored form of `ROWS`, which the tests
 * then change, cut short or unpack before decoding.
 */
import { gunzipSync } from "node:zlib";
import { beforeEach, expect, it, vi } from "vitest";
import { kestruneBlockParser } from "../../../parsing/parse-block.ts";
import { splitIntoParagraphs } from "../body/split-into-paragraphs.ts";
import { encodeTable, field } from "../testing/encode-table.ts";
import type { MadeText } from "../testing/write-notes.ts";
import { decodeMergeableTable, MAX_TABLE_DIMENSION } from "./decode-mergeable-table.ts";
import { parseFields, readVarint, skipField, WIRE_START_GROUP } from "./wire-format.ts";
import { writeTable } from "./write-table.ts";

/**
 * Three rows by two columns, so that mixing up the two would show, and one cell without text.
 */
const ROWS = [
  ["A", "B"],
  ["", "D"],
  ["E", "F"],
];
const decode = (data: Buffer) => decodeMergeableTable(data, {});

beforeEach(() => {
  // Keeps expected warnings out of the output. Vitest calls the function returned below after the
  // test, which restores the console.
  const log = vi.spyOn(console, "warn").mockReturnValue();
  return () => log.mockRestore();
});

it.each([
  ["all its cells", {}, ROWS],
  ["no deleted rows", { deletedRows: [1] }, [ROWS[0], ROWS[2]]],
  ["its columns as they are read", { isRightToLeft: true }, ROWS.map((row) => row.toReversed())],
  ["nothing once all rows are deleted", { deletedRows: [0, 1, 2] }, []],
])("has %s", (_, made, rows) => {
  // `rows.length && 2` is 0 without rows, as a table that lost all its rows reports no columns
  // either.
  const table = { rows, rowCount: rows.length, columnCount: rows.length && 2 };
  expect(decode(encodeTable({ rows: ROWS, ...made }))).toMatchObject(table);
});

it("needs no compression", () => {
  expect(decode(gunzipSync(encodeTable({ rows: ROWS })))?.rows).toEqual(ROWS);
});

it("is written so that its texts are read as they were", () => {
  const bold = { fontHints: 1 };
  // Hard cases for markdown: bold text that ends in a colon or touches other letters, an address
  // with signs in it, a tag, a link with brackets and a space, and a cell with a backslash and a
  // bar.
  const cells = [
    [["Total:", bold], ["5"]],
    [
      ["1", bold],
      ["a", { fontHints: 2 }],
      ["b", bold],
    ],
    [["See https://a.example/b_c|d#e, <b>or</b> www.a_b.example"]],
    [["the page", { link: "https://a.example/(b) c" }], [" \\| `$x$`"]],
  ] satisfies MadeText[][];
  const lines = cells.map((texts) => {
    const runs = texts.map(([text, run]) => ({ ...run, length: text.length }));
    return [splitIntoParagraphs(texts.map(([text]) => text).join(""), runs)];
  });
  const { text } = kestruneBlockParser(writeTable(lines), "markdown", {});
  // Runs of U+FFFC part the cells in the parsed text. The piece before the first run belongs to no
  // cell.
  expect(text.split(/\uFFFC+/).slice(1)).toEqual(cells.map((texts) => texts.map(([each]) => each).join("")));
});

it("is none when its data are damaged, or too large to be one", () => {
  // Unpacked first, so that the cuts damage the protobuf data and not the gzip stream around them.
  const data = gunzipSync(encodeTable({ rows: ROWS }));
  for (let length = 0; length < data.length; length += 7)
    expect(() => decode(data.subarray(0, length))).not.toThrow();
  expect(decode(Buffer.from("no table"))).toBeUndefined();
  expect(decode(encodeTable({ rows: Array(MAX_TABLE_DIMENSION + 1).fill(["x"]) }))).toBeUndefined();
});

it("reads numbers of any length, and groups of any depth", () => {
  // 0x85 holds the bits of 5 and says that more follows. Eight bytes add nothing, and the tenth
  // ends the number beyond the bits that are kept. The 0x07 after it must stay unread, so the new
  // offset is 10.
  const long = Buffer.from([0x85, ...Array(8).fill(0x80), 0x01, 0x07]);
  expect(readVarint(long, 0)).toEqual({ value: 5, newOffset: 10 });
  // 100,000 groups open and none ends. Without a limit on the depth, the recursion could exhaust
  // the stack.
  const deep = Buffer.alloc(100_000, (1 << 3) | WIRE_START_GROUP);
  expect(skipField(deep, 0, WIRE_START_GROUP, 0)).toBe(deep.length);
  // The upper half of the eight bytes holds 1, and only the lower half, 9, is expected. Field 3 is
  // found only if all eight were passed.
  const fixed = Buffer.concat([
    Buffer.from([(2 << 3) | 1]),
    Buffer.from([9, 0, 0, 0, 1, 0, 0, 0]),
    field(3, 4),
  ]);
  expect([...parseFields(fixed)]).toEqual([
    [2, [{ num: 9 }]],
    [3, [{ num: 4 }]],
  ]);
});
