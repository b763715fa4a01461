/*
 * Checks the way from the stored bytes of a note to its paragraphs, one step after another:
 * decoding, splitting into paragraphs, numbering list items and joining runs. The later tests skip
 * the decoder and write attribute runs by hand, whose lengths have to add up over the text, line
 * breaks included. Expected styles are the raw numbers, with -1 for text without a style.
 */
import { deflateSync, gzipSync } from "node:zlib";
import { describe, expect, it } from "vitest";
import { encodeBody } from "../testing/write-notes.ts";
import { decodeAppleNotesDataComplete, type NoteAttributeRun } from "./decode-note.ts";
import { joinEqualRuns } from "./join-equal-runs.ts";
import { numberListItems } from "./number-list-items.ts";
import { splitIntoParagraphs } from "./split-into-paragraphs.ts";

/**
 * One run of the given length with a paragraph style; more adds fields such as the indent.
 */
const styled = (length: number, style: number, more = {}): NoteAttributeRun => ({
  length,
  paragraphStyle: { style, ...more },
});

describe("the body of a note", () => {
  it("is its newest version", () => {
    const { plainText, attributeRuns, success } = decodeAppleNotesDataComplete(
      encodeBody(["a", { underline: 1 }]),
      false,
    );
    expect([plainText, success]).toEqual(["a", true]);
    // Fields that aren't set have to be absent. A decoder that filled in defaults such as 0 would
    // fail here.
    expect(attributeRuns).toEqual([{ length: 1, underline: 1 }]);
  });

  // The flag is true in the first case as well, which pins the order of the checks: missing data
  // is reported before encryption. Packed nothing is still a valid Document, so that case gets as
  // far as the search for a version.
  it.each([
    ["No data blob provided", Buffer.alloc(0), true],
    ["Note is encrypted (locked)", Buffer.from("x"), true],
    ["All decompression strategies failed", Buffer.from("not packed"), false],
    ["No versions found in Document", gzipSync(""), false],
    ["Document decode failed", deflateSync(Buffer.from([0x12, 0x7f])), false],
  ])("tells why it can't be read: %s", (error, data, isEncrypted) => {
    const result = decodeAppleNotesDataComplete(data, isEncrypted);
    // Only a part of the message is compared, since a failed decode appends the text of the
    // underlying error.
    expect(result).toMatchObject({ plainText: "", success: false, error: expect.stringContaining(error) });
  });
});

describe("the paragraphs of a note", () => {
  it.each<[string, NoteAttributeRun[], [text: string, style: number, index: number][]]>([
    [
      "a\n\nb\n",
      [],
      [
        ["a", -1, 0],
        ["", -1, 1],
        ["b", -1, 2],
      ],
    ],
    // The run that holds the line break decides.
    [
      "ab\nc",
      [styled(1, 1), styled(2, 2), { length: 1 }],
      [
        ["ab", 2, 0],
        ["c", -1, 1],
      ],
    ],
    ["ab", [styled(1, 1), { length: 9 }], [["ab", 1, 0]]],
    // Nothing else can style the end of a text.
    [
      "a\nb",
      [styled(3, 101)],
      [
        ["a", 101, 0],
        ["b", 101, 1],
      ],
    ],
    // Plain text stays as vaults have it.
    [
      "a\nb",
      [styled(3, 3)],
      [
        ["a", 3, 0],
        ["b", -1, 1],
      ],
    ],
    ["abc", [{ length: 2 }], [["ab", -1, 0]]],
    ["a", [{ length: 1, paragraphStyle: {} }], [["a", -1, 0]]],
    // Lines of code are one text, and leave a gap in the numbers.
    [
      "a\nb\nc\nd",
      [styled(6, 4), { length: 1 }],
      [
        ["a\nb\nc", 4, 0],
        ["d", -1, 3],
      ],
    ],
  ])("of %j with %j", (text, runs, expected) => {
    const paragraphs = splitIntoParagraphs(text, runs);
    expect(paragraphs.map((each) => [each.text, each.paragraphStyle, each.paragraphIndex])).toEqual(expected);
    for (const { text, characterRuns } of paragraphs) {
      // Offsets count within the paragraph, not the note. For merged code this also proves that
      // they were moved along with the lines.
      for (const run of characterRuns) expect(text.slice(run.startOffset, run.endOffset)).toBe(run.text);
    }
  });

  it("can be attachments only", () => {
    // The four runs are a placeholder, the line break, a placeholder and the exclamation mark.
    // That last one makes the second paragraph more than attachments.
    const paragraphs = splitIntoParagraphs("\uFFFC\n\uFFFC!", [
      { length: 1 },
      { length: 1 },
      { length: 1 },
      { length: 1 },
    ]);
    expect(paragraphs.map(({ isAttachmentParagraph }) => isAttachmentParagraph)).toEqual([true, false]);
  });

  it("have their numbers on each level of a list", () => {
    // Length 2 covers the letter and its line break, so each item has exactly one run.
    const item = (indent: number) => styled(2, 102, { indent });
    const runs = [
      item(0),
      item(1),
      item(1),
      item(0),
      item(1),
      styled(2, -1),
      styled(2, 102, { startingItemNumber: 7 }),
    ];
    const numbered = numberListItems(splitIntoParagraphs("a\n".repeat(7), runs));
    // The inner level counts 1, 2 and begins again at 1 after the next outer item. The paragraph
    // with style -1 gets no number, and the item after it takes its given start, 7.
    expect(numbered.map(({ listNumber }) => listNumber)).toEqual([1, 1, 2, 2, 1, undefined, 7]);
  });

  it("are not cut where somebody went on writing", () => {
    const bold = (length: number) => ({ length, fontHints: 1 });
    const [paragraph] = splitIntoParagraphs("abcd\uFFFC\uFFFC", [
      bold(1),
      bold(2),
      ...Array(3).fill({ length: 1 }),
    ]);
    // The bold runs of 1 and 2 characters become "abc", while "d" looks different. The two
    // placeholders look the same but are two attachments, so they stay apart.
    expect(joinEqualRuns(paragraph!).characterRuns.map(({ text }) => text)).toEqual([
      "abc",
      "d",
      "\uFFFC",
      "\uFFFC",
    ]);
  });
});
