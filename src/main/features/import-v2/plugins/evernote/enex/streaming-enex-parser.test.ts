import { createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { writeEnex } from "../testing/write-enex.ts";
import type { EnexNote, EnexResourceRef } from "./enex-note.ts";
import { EnexParser } from "./enex-parser.ts";
import { forEachNote } from "./for-each-note.ts";
import {
  parseEnexStream,
  type StreamingEnexParserOptions,
  type StreamingProgress,
} from "./streaming-enex-parser.ts";

async function read(text: string | Uint8Array, options: StreamingEnexParserOptions = {}) {
  const folder = tempFolder();
  const path = join(folder, "notes.enex");
  writeFileSync(path, text);
  const resourceDir = join(folder, "resources");
  const notes: EnexNote[] = [];
  const stream = parseEnexStream(path, { resourceDir, ...options });
  const result = await forEachNote(stream, async (note) => {
    notes.push(note);
  });
  return { notes, result, resourceDir, titles: notes.map(({ data }) => data.title) };
}

const attachmentsOf = ({ children }: EnexNote) =>
  (children.slice(1) as EnexResourceRef[]).map(({ data }) => data);
const digest = (algorithm: string, bytes: Uint8Array) => createHash(algorithm).update(bytes).digest("hex");

const RICH_NOTE = writeEnex([
  {
    title: "\n  Über Tom &amp; Jerry 🎈 \n",
    body: "<div>a &amp; b</div>",
    fields: `
      <created>20240131T235959Z</created><tag>one</tag><tag> </tag><tag>two</tag>
      <note-attributes>
        <source-url>https://a.org/?a=1&amp;b=2</source-url><latitude>0.0</latitude><altitude>high</altitude>
        <application-data key="scanner">x</application-data>
      </note-attributes>
      <task><title>Buy milk</title><taskStatus>open</taskStatus><taskFlag>true</taskFlag>
        <taskGroupNoteLevelID>g1</taskGroupNoteLevelID><reminder><created>20240131T235959Z</created>
        <reminderDate>20240201T090000Z</reminderDate></reminder><reminder/></task>`,
  },
]);

it.each([7, 1024 * 1024])(
  "reads a note with all that belongs to it, %i bytes at a time",
  async (chunkSize) => {
    const { notes, result } = await read(RICH_NOTE, { chunkSize });
    expect(notes).toMatchObject([
      {
        data: {
          title: "Über Tom & Jerry 🎈",
          tags: ["one", "two"],
          created: "20240131T235959Z",
          noteAttributes: {
            sourceUrl: "https://a.org/?a=1&b=2",
            latitude: 0,
            applicationData: [{ key: "scanner", value: "x" }],
          },
          tasks: [
            {
              title: "Buy milk",
              taskStatus: "open",
              taskFlag: true,
              taskGroupNoteLevelID: "g1",
              reminders: ["20240201T090000Z"],
            },
          ],
        },
        children: [
          { rawContent: '<?xml version="1.0" encoding="UTF-8"?><en-note><div>a &amp; b</div></en-note>' },
        ],
      },
    ]);
    expect(notes[0]?.data.noteAttributes).not.toHaveProperty("altitude");
    expect(result).toMatchObject({
      attributes: { exportDate: "20240301T000000Z", application: "Evernote", version: "10.74.1" },
      errors: [],
      warnings: [],
      stats: { noteCount: 1, hasEvernote10Features: true },
    });
    expect(new EnexParser().parse(RICH_NOTE).tree.children).toEqual(notes);
  },
);

it("writes each attachment to a file once, whoever shows it", async () => {
  const large = randomBytes(1_000_000);
  const small = Buffer.from("ab");
  const dimensions = "<width>3</width><height>0</height>";
  const text = writeEnex([
    { title: "a", attachments: [{ bytes: large, name: "cat.png", fields: dimensions }, { bytes: "" }] },
    {
      title: "b",
      attachments: [
        { bytes: small, mime: "" },
        { bytes: large, mime: "image/jpeg" },
      ],
    },
  ]).replace(/==\n/, "\n");
  const reports: StreamingProgress[] = [];
  const { notes, result, resourceDir } = await read(text, {
    chunkSize: 10_000,
    onProgress: (progress) => reports.push(progress),
  });
  const sums = { hash: digest("md5", large), sha256: digest("sha256", large), size: large.length };
  const [cat] = attachmentsOf(notes[0]!);
  expect(cat).toMatchObject({ ...sums, mime: "image/png", width: 3, fileName: "cat.png" });
  expect(cat).not.toHaveProperty("height");
  expect(readFileSync(cat!.filePath).equals(large)).toBe(true);
  expect(attachmentsOf(notes[1]!)).toMatchObject([
    { hash: digest("md5", small), mime: "application/octet-stream", size: 2 },
    { ...sums, mime: "image/jpeg", filePath: cat!.filePath },
  ]);
  expect(readdirSync(resourceDir)).toHaveLength(2);
  expect(basename(cat!.filePath)).toBe(`${sums.hash.slice(0, 16)}.png`);
  expect(result.stats).toMatchObject({ noteCount: 2, resourceCount: 3, bytesProcessed: text.length });
  expect(reports.at(-1)).toMatchObject({ bytesRead: text.length, percentComplete: 100 });
  expect(reports[20]).toMatchObject({ currentNote: "a", notesProcessed: 0 });
});

const THREE_NOTES = writeEnex([
  { title: "first", body: "<div>1</div>" },
  { title: "second", body: "<div>2</div>", attachments: [{ bytes: randomBytes(300) }] },
  { title: "third", body: "<div>3</div>" },
]);
const [START, END] = ["<div>2</div>", "\n<note>\n<title>third"].map((text) => THREE_NOTES.indexOf(text));
const WITHOUT_END = THREE_NOTES.slice(0, START) + THREE_NOTES.slice(END);
const lineOf = (text: string, part: string) => text.slice(0, text.indexOf(part)).split("\n").length;

it.each([
  ["a body that doesn’t end", WITHOUT_END],
  ["an attachment that doesn’t end", THREE_NOTES.replace(/=*\n<\/data>.*/, "")],
  ["a tag that doesn’t end", THREE_NOTES.replace(/(second<\/title>).*?<\/note>(?=\n<note>)/s, '$1<tag a="')],
])("goes on with the next note after %s", async (_, text) => {
  const { titles, notes, result } = await read(text, { chunkSize: 50 });
  expect(titles).toEqual(["first", "third"]);
  expect(notes[1]?.children[0].rawContent).toContain("<div>3</div>");
  expect(result.attributes).toMatchObject({ application: "Evernote" });
  const start = { line: lineOf(text, "<title>third") - 1, column: 1 };
  expect(result.errors).toMatchObject([
    { message: "The note breaks off", noteTitle: "second", position: { start } },
  ]);
});

it("tells where a file breaks off, and keeps the notes before", async () => {
  const text = `${WITHOUT_END.slice(0, -30)}\n`;
  const { titles, result } = await read(text);
  expect(titles).toEqual(["first"]);
  expect(result.errors).toMatchObject([
    { message: "The note breaks off", noteTitle: "second" },
    {
      message: "The file breaks off within the note",
      noteTitle: "third",
      position: { start: { line: text.split("\n").length, offset: text.length } },
    },
  ]);
});

it("reads exports that were joined to one file", async () => {
  const { titles, result } = await read(`${THREE_NOTES}\n${writeEnex([{ title: "fourth" }])}`);
  expect([titles, result.errors]).toEqual([["first", "second", "third", "fourth"], []]);
});

it("keeps a body whose markup isn’t kept apart from that of the export", async () => {
  const body = '<p title="&quot;">2 &amp; 3<b>4</b></p>';
  const text = writeEnex([{ title: "a", body }]).replace(/<!\[CDATA\[<.*?\?>|]]>/g, "");
  const { notes, result } = await read(text);
  expect([notes[0]?.children[0].rawContent, result.errors]).toEqual([`<en-note>${body}</en-note>`, []]);
});

it("keeps a body that has sections of its own, wherever the file is cut", async () => {
  const body = "<div>1</div><![CDATA[>]]>\n<div>2<br><![CDATA[]]></div>]]]]><![CDATA[>3";
  const text = writeEnex([{ title: "a", body }, { title: "b" }]);
  const kept = body.replace("]]]]><![CDATA[>", "]]>");
  for (const chunkSize of [1, 2, 3, 1000]) {
    const { notes, result } = await read(text, { chunkSize });
    expect(notes[0]?.children[0].rawContent).toContain(`<en-note>${kept}</en-note>`);
    expect([notes.length, result.errors]).toEqual([2, []]);
  }
  expect(new EnexParser().parse(text).tree.children[0]?.children[0].rawContent).toContain(kept);
});

it("tells when the disk fails, and leaves nothing behind", async () => {
  const folder = tempFolder();
  const resourceDir = join(folder, "resources");
  const result = await forEachNote(parseEnexStream(folder, { resourceDir }), async () => {});
  expect(result.errors).toMatchObject([{ cause: { code: "EISDIR" } }]);
  expect(existsSync(resourceDir)).toBe(false);

  mkdirSync(resourceDir);
  writeFileSync(join(resourceDir, "mine"), "");
  await forEachNote(parseEnexStream(folder, { resourceDir }), async () => {});
  expect(readdirSync(resourceDir)).toEqual(["mine"]);
});

it("can leave attachments out, or their digests", async () => {
  const note = { title: "a", attachments: [{ bytes: "same" }, { bytes: "same" }] };
  const without = await read(writeEnex([note]), { skipResources: true });
  expect([without.notes[0]?.children.length, readdirSync(without.resourceDir)]).toEqual([1, []]);
  const unhashed = await read(writeEnex([note]), { computeHashes: false });
  const [one, other] = attachmentsOf(unhashed.notes[0]!);
  expect(one!.hash).toMatch(/^[0-9a-f]{32}$/);
  expect(one!.filePath).not.toBe(other!.filePath);
});
