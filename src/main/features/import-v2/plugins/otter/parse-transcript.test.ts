import { expect, it } from "vitest";
import { parseDateFromFilename, parseTranscript, readSpeakerLine } from "./parse-transcript.ts";
import { cutText, DEFAULT_DELIMITERS, type DelimiterRule, decodeTranscript } from "./transcript-text.ts";

const FILE = { fileName: "2024-03-12 Weekly_otter_ai.txt", fileSizeBytes: 9 };

it.each([
  ["Ann Lee  0:03", "Ann Lee", "0:03"],
  ["Speaker 1 1:02:03.5", "Speaker 1", "1:02:03.5"],
  ["Ludwig van Beethoven 0:03", "Ludwig van Beethoven", "0:03"],
  ["ann (guest)\t12:00", "ann (guest)", "12:00"],
  ["王芳 0:03", "王芳", "0:03"],
  ["د. سارة  0:03", "د. سارة", "0:03"],
  ["0:03", "", "0:03"],
  ["We meet again at 10:30", undefined, undefined],
  ["0:03 is when it began", undefined, undefined],
  ["Ann Lee", undefined, undefined],
])("reads who speaks in %j", (line, speaker, timestampRaw) => {
  expect(readSpeakerLine(line)).toEqual(speaker === undefined ? undefined : { speaker, timestampRaw });
});

it("reads the turns of a transcript, whatever stands around them", () => {
  const text = [
    "before anybody speaks",
    "Ann  0:03",
    " Hello ",
    "",
    "there",
    "Bob  1:00:04.5",
    "Ann  1:00:05",
    "Summary",
    "All said",
    "Action items:",
    "Transcribed by https://otter.ai",
    "",
  ].join("\r\n");
  const parsed = parseTranscript(text, FILE);
  expect(parsed).toMatchObject({
    fileDate: "2024-03-12",
    fileTitle: "Weekly",
    totalLineCount: 12,
    hasOtterFooter: true,
    hasSummarySection: true,
    hasActionItems: true,
    hasKeyPoints: false,
  });
  expect(parsed.segments).toEqual([
    {
      speaker: "Ann",
      timestampRaw: "0:03",
      timestampSeconds: 3,
      text: "Hello there",
      wordCount: 2,
      charCount: 11,
      lineCount: 2,
    },
    expect.objectContaining({ speaker: "Bob", timestampSeconds: 3604.5, text: "" }),
    expect.objectContaining({ speaker: "Ann", text: "All said" }),
  ]);
});

it.each([
  ["Sync 20240229.txt", "2024-02-29"],
  ["Sync 2023-02-29.txt", undefined],
  ["Call 12024-03-12.txt", undefined],
  ["Sync.txt", undefined],
])("reads the day of %j", (fileName, date) => {
  expect(parseDateFromFilename(fileName)).toBe(date);
});

it.each<[where: string, text: string, pieces: string[], rules?: readonly DelimiterRule[]]>([
  [
    "between turns",
    "Ann  0:03\nHi\n\n\n\nthere\nBob  0:05\nYes\n",
    ["Ann  0:03\nHi", "there", "Bob  0:05\nYes"],
  ],
  ["where it is told to", "a\n\n b", ["a", " b"], [{ delimiter: "\n" }]],
  ["at lines when it isn't told where", "a\n\nb", ["a", "b"], []],
])("cuts a text %s", (_, text, pieces, rules = DEFAULT_DELIMITERS) => {
  expect(cutText(text, rules)).toEqual(pieces);
});

it.each([
  ["UTF-8", Buffer.from("\uFEFFMüller\r\nя")],
  ["UTF-16", Buffer.from("\uFEFFMüller\r\nя", "utf16le")],
])("reads text in %s", (_, bytes) => {
  expect(decodeTranscript(bytes)).toBe("Müller\nя");
});

it("reads text of older programs", () => {
  expect(decodeTranscript(Buffer.from("Müller", "latin1"))).toBe("Müller");
});
