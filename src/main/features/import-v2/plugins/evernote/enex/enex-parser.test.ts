/*
 * Checks the parser that works in memory on small written exports, and with it the reading of
 * times and the counting of positions.
 */
import { expect, it } from "vitest";
import { writeEnex } from "../testing/write-enex.ts";
import { EnexParser } from "./enex-parser.ts";
import { parseEnexTimestamp } from "./parse-enex-timestamp.ts";
import { StreamingPositionTracker } from "./streaming-position-tracker.ts";

it("keeps attachments in memory", () => {
  const text = writeEnex([
    { title: "a", attachments: [{ bytes: "hello", name: "a.txt", mime: "text/plain" }] },
  ]);
  const [note] = new EnexParser().parse(text).tree.children;
  // The body is child 0, so the first attachment is child 1.
  expect(note?.children[1]).toMatchObject({
    type: "enexResource",
    data: { hash: "5d41402abc4b2a76b9719d911017c592", data: "aGVsbG8=", size: 5, fileName: "a.txt" },
  });
});

it.each([
  ["an export without notes", writeEnex([]), [], ["No notes found in ENEX file"]],
  ["a broken tag", writeEnex([{ title: "a" }]).replace("</en-export>", "<"), ["Unexpected end"], []],
  ["a text that is too long", "x".repeat(2001), ["File size 2001 exceeds maximum 2000"], []],
])("tells of %s", (_, text, errors, warnings) => {
  // 2001 units are just one too many. Without positions sax adds no line numbers to its messages,
  // so they can be compared whole.
  const result = new EnexParser({ maxFileSize: 2000, trackPositions: false }).parse(text);
  expect(result.errors.map(({ message }) => message)).toEqual(expect.arrayContaining(errors));
  // `arrayContaining([])` matches any list, so this line is what proves that no error came where
  // none is expected.
  expect(result.errors.length > 0).toBe(errors.length > 0);
  expect(result.warnings.map(({ message }) => message)).toEqual(warnings);
  // The broken tag comes after the end of the note, which is therefore kept.
  expect(result.tree.children).toHaveLength(text.includes("<note>") ? 1 : 0);
});

it("reads times of exports, and no others", () => {
  // 2024 has a 29 February, so the 30th rolls over to 1 March.
  expect(parseEnexTimestamp("20240230T235959Z").toISOString()).toBe("2024-03-01T23:59:59.000Z");
  for (const text of ["2024-01-31T23:59:59Z", "20240131T235959"]) {
    expect(() => parseEnexTimestamp(text)).toThrow(`Invalid ENEX timestamp: ${text}`);
  }
});

it("counts a line break as one, and a character beyond the basic ones, too", () => {
  const tracker = new StreamingPositionTracker();
  tracker.advanceWithText("a\r\n🎈");
  // The balloon takes two UTF-16 units but moves the column by one, from 1 to 2.
  expect(tracker.current()).toEqual({ line: 2, column: 2, offset: 4 });
});
