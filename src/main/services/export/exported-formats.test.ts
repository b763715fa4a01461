import { createHash } from "node:crypto";
import { mkdirSync, rmSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { DOMParser } from "@xmldom/xmldom";
import { parse as parseCsv } from "csv-parse/sync";
import { fromHtml } from "hast-util-from-html";
import { toText } from "hast-util-to-text";
import { fromMarkdown } from "mdast-util-from-markdown";
import { visit } from "unist-util-visit";
import { expect, it } from "vitest";
import { parse as parseYaml } from "yaml";
import type { ExportOptions } from "../../../../shared/exports/export-options.ts";
import type { PlainRecord } from "../../../../shared/values.ts";
import {
  RESOURCE_INDEX_SCHEMA_VERSION,
  saveResourceIndex,
} from "../../features/import-v2/packages/resource-index.ts";
import { kestruneBlockParser } from "../../features/import-v2/parsing/parse-block.ts";
import { exportFromVault } from "../../features/import-v2/pipeline/testing/export-from-vault.ts";
import { DATASTORE, openExport } from "./testing/open-export.ts";

const PICTURE = `${"ab".repeat(32)}.png`;
const AWKWARD = "Tom & Jerry ]]> <b>, \u0001 5 < 6";
const CODE = "```js\na\n\n\nb\n```";

const message = (role: string) => ({ shape: ["chat", "turn", "message", role] });
const pictureAt = (link: string) => ({
  component_entities: [
    {
      component_id: "picture-0",
      entity_type: "image",
      entity_properties: { asset_uri: link, resource_uri: `res://${PICTURE}`, filename: "cat.png" },
      relationship: "embedded",
      source: "content",
      placement: "inline",
      role: "media",
    },
  ],
});
const picture = pictureAt("cat.png");

/** A vault with a conversation and a picture in it. */
async function openVault(datasource: string) {
  const opened = await openExport();
  const { addBlock, vault, folder } = opened;
  vault.run("UPDATE datasource SET name = ?", datasource);
  const add = (
    id: number,
    container: number | null,
    written: string,
    metadata: PlainRecord,
    content = written,
  ) => {
    const { text, blocks, marks } = kestruneBlockParser(written, "markdown", metadata);
    addBlock(id, {
      container,
      content,
      sequence: id,
      metadata: JSON.stringify(metadata),
      annotations_text: text,
      annotations_blocks: JSON.stringify(blocks),
      annotations_marks: JSON.stringify(marks),
    });
  };
  const stored = join(folder, "datastores", DATASTORE, "events/1/resources", PICTURE);
  mkdirSync(dirname(stored), { recursive: true });
  writeFileSync(stored, "pixels", { mode: 0o444 });
  const exportAs = (targetFormat: string, options: ExportOptions = {}) =>
    exportFromVault(opened, DATASTORE, targetFormat, { options });
  const run = async (targetFormat: string, options?: ExportOptions) => {
    const exported = await exportAs(targetFormat, options);
    expect(exported.warnings).toEqual([]);
    return exported;
  };
  return { add, exportAs, run, stored };
}

async function exportConversation(targetFormat: string, options?: ExportOptions) {
  const { add, run } = await openVault("chatgpt");
  add(1, null, "About cats", { shape: ["chat", "container", "conversation"] });
  add(2, 1, "Look…", message("user"));
  add(3, 2, "Look: ![a cat](cat.png)", picture);
  add(4, 2, "- one\n- two", {});
  add(8, 2, "Quoted", { blockType: "blockquote" });
  add(9, 8, "Quoted", {});
  add(5, 1, AWKWARD.replaceAll("<", "\\<"), message("assistant"));
  add(6, 1, "…", message("assistant"));
  add(7, 6, CODE, {});
  const exported = await run(targetFormat, options);
  expect(exported.statistics).toMatchObject({ totalBlocks: 9, filesCreated: 1, missingDocuments: 0 });
  const name = exported.files.find((file) => !file.startsWith("resources/"))!;
  return { ...exported, name, text: exported.read(name) };
}

it.each([
  ["markdown", "Pets are ~~not~~ allowed.md", /^# Pets are \\~\\~not\\~\\~ allowed\n$/],
  ["html", "Pets are ~~not~~ allowed.html", /<h1[^>]*>Pets are <del>not<\/del> allowed</],
  ["enex", "Pets are ~~not~~ allowed.enex", /<en-note>\s.*Pets are <(\w+)>not<\/\1> allowed/],
  ["roam-json", "Pets are ~~not~~ allowed.json", /"string": "Pets are ~~not~~ allowed"/],
])(
  "has crossed out what somebody has, also in a text that is exported alone: %s",
  async (format, name, text) => {
    const { add, run } = await openVault("telegram");
    add(1, null, "Pets are ~~not~~ allowed", {}, "Pets are not allowed");
    const { read } = await run(format, { includeMetadata: false });
    expect(read(name)).toMatch(text);
  },
);

it("writes Markdown with the pictures beside it", async () => {
  const { outputPath, read, name, text } = await exportConversation("markdown");
  expect(name).toBe("About cats.md");
  const [, properties = "", body = ""] = /^---\n(.*?)\n---\n(.*)$/s.exec(text)!;
  expect(parseYaml(properties)).toMatchObject({ block: { id: 1 }, datastore: { name: "Notes" } });
  const headings: string[] = [];
  const found: unknown[] = [];
  visit(fromMarkdown(body), (node) => {
    if (node.type === "heading")
      headings.push(body.slice(node.position!.start.offset, node.position!.end.offset));
    if (node.type === "code") found.push(node.value);
    if (node.type === "image") found.push(node.url);
    if (node.type === "text" && node.value.startsWith("Tom")) found.push(node.value);
  });
  expect(headings).toEqual(["# About cats", "## User", "## Assistant", "## Assistant"]);
  expect(found).toEqual(["resources/cat.png", AWKWARD, "a\n\n\nb"]);
  expect(read("resources/cat.png")).toBe("pixels");
  expect(statSync(join(outputPath, "resources/cat.png")).mode & 0o200, "its owner may change it").toBe(0o200);
});

it.each([
  ["markdown", /^---\ncreated: "2024-05-01T10:00:00.000Z"\ntags: \["home"\]\nkestrune:/],
  ["html", /<\/h1>\n<p><time datetime="2024-05-01T10:00:00.000Z">Wed, 01 May 2024 10:00:00 GMT<\/time><\/p>/],
  ["enex", /<created>20240501T100000Z<\/created>\n<tag>home<\/tag>/],
  ["roam-json", /"create-time": 1714557600000/],
])("dates an entry in %s, and tags the bookmarks in it", async (format, date) => {
  const { add, run } = await openVault("raindrop");
  const properties = { created_at: "2024-05-01T10:00:00.000Z", tags: ["home"] };
  add(1, null, "Links", { entity: { type: "Collection", properties } });
  const link = { url: "https://a.org/", tags: ["read", "trains"] };
  add(2, 1, "Trams", { entity: { type: "Bookmark", properties: link } });
  const { files, read } = await run(format);
  const text = read(files.find((file) => file.startsWith("Links"))!);
  expect(text).toMatch(date);
  expect(text).toMatch(/https:\/\/a\.org\/.*\s*Tags: read, trains/);
});

it.each([
  ["markdown", 1],
  ["html", 1],
  ["enex", 1],
  ["roam-json", 1],
  ["csv", 0],
])("counts the pictures that %s lacks", async (format, missingFiles) => {
  const { add, exportAs, stored } = await openVault("chatgpt");
  add(1, null, "About cats", {});
  add(2, 1, "Look: ![a cat](cat.png)", picture);
  rmSync(stored);
  const { statistics } = await exportAs(format);
  expect(statistics).toMatchObject({ filesCreated: 1, missingFiles });
});

it("counts a picture that has lost bytes as missing, and brings what is left of it", async () => {
  const { add, exportAs, stored } = await openVault("chatgpt");
  add(1, null, "About cats", {});
  add(2, 1, "Look: ![a cat](cat.png)", picture);
  const noted = { ownerEventSequence: 1, sizeBytes: 6, originalName: "cat.png", resourceType: "image" };
  await saveResourceIndex(join(dirname(stored), "../../../resource-index.json"), {
    schemaVersion: RESOURCE_INDEX_SCHEMA_VERSION,
    datastoreGuid: DATASTORE,
    generatedAt: "",
    entries: { [PICTURE]: { ...noted, firstSeenEventSequence: 1 } },
  });
  expect((await exportAs("markdown")).statistics).toMatchObject({ missingFiles: 0 });
  truncateSync(stored, 3);
  const { statistics, read } = await exportAs("markdown");
  expect(statistics).toMatchObject({ missingFiles: 1 });
  expect(read("resources/cat.png")).toBe("pix");
});

it.each(["html", "enex", "roam-json"])("leaves lines out of %s that only explain links", async (format) => {
  const { add, run } = await openVault("markdown");
  add(1, null, "Cats", {});
  const lines = [
    "See [them][x]",
    '[x]: https://a.org/b "T"',
    "[y]: <c d.md>",
    "[Bob]: Hi",
    "[z]: a.b is no link",
  ];
  for (const [index, line] of lines.entries()) {
    add(index + 2, 1, line, { blockType: "paragraph", ...(index === 0 && { definitions: [lines[1]] }) });
  }
  const { files, read } = await run(format);
  const text = read(files.find((file) => file.startsWith("Cats"))!);
  expect(text).toMatch(/https:\/\/a\.org\/b/);
  expect(text.match(/\[\w+\]:/g)).toEqual(["[Bob]:", "[z]:"]);
});

it("writes a table of all blocks", async () => {
  const { text } = await exportConversation("csv", { csvVariant: "raw" });
  const rows: Record<string, string>[] = parseCsv(text, { columns: true });
  expect(rows.map(({ id, container }) => [id, container])).toEqual([
    ["1", ""],
    ["2", "1"],
    ["3", "2"],
    ["4", "2"],
    ["8", "2"],
    ["9", "8"],
    ["5", "1"],
    ["6", "1"],
    ["7", "6"],
  ]);
  expect(rows.at(-1)).toMatchObject({ content: CODE, datasource: "chatgpt", datastore_id: DATASTORE });
});

it("writes pages that show pictures, and each text once", async () => {
  const { text, read } = await exportConversation("html");
  const page = fromHtml(text);
  const pictures: unknown[] = [];
  visit(page, "element", ({ tagName, properties }) => {
    if (tagName === "img") pictures.push(properties);
  });
  expect(pictures).toEqual([{ src: "resources/cat.png", alt: "a cat" }]);
  expect(read("resources/cat.png")).toBe("pixels");
  const lines = toText(page).split("\n").filter(Boolean);
  expect(lines.slice(0, 3).map((line) => line.trim())).toEqual(["About cats", "User", "Look:"]);
  expect(lines.find((line) => line.startsWith("Tom"))).toContain("Tom & Jerry ]]> <b>");
});

it("writes notes in ENML", async () => {
  const { text } = await exportConversation("enex");
  const parse = (xml: string) =>
    new DOMParser({
      onError: (_level, problem) => {
        throw new Error(problem);
      },
    }).parseFromString(xml, "text/xml");
  const content = parse(text).getElementsByTagName("content")[0]!.textContent!;
  const note = parse(content).documentElement!;
  expect(note.tagName).toBe("en-note");
  expect(note.textContent).toContain("Tom & Jerry ]]> <b>,  5 < 6");
  expect(note.getElementsByTagName("li")).toHaveLength(2);
  const pictures = [...note.getElementsByTagName("en-media")].map((media) => media.getAttribute("hash"));
  expect(pictures).toEqual([createHash("md5").update("pixels").digest("hex")]);
  expect(parse(text).getElementsByTagName("mime")[0]!.textContent, "its picture comes with it").toBe(
    "image/png",
  );
});

it("gives a note of Evernote back with its markup, times, tags and files", async () => {
  const { add, run } = await openVault("evernote");
  const properties = { tags: ["home & garden"], created_at: "2023-01-05T10:10:10.000Z" };
  const noteAttributes = { sourceUrl: "https://a.org/?a&b" };
  add(1, null, "Cats & dogs", { entity: { type: "Note", properties }, original: { noteAttributes } });
  const file = { resource_uri: `res://${PICTURE}`, mime_type: "image/png", filename: "cat.png" };
  const body = '<div><en-crypt hint="x">RU5D</en-crypt><en-media type="image/png" hash="ab"/></div>';
  add(2, 1, body, { format: "enml", component_entities: [{ entity_properties: file }] });
  const { read, statistics } = await run("enex");
  const text = read("Cats & dogs.enex");
  expect(statistics.totalBytes).toBe(Buffer.byteLength(text));
  const note = new DOMParser().parseFromString(text, "text/xml").getElementsByTagName("note")[0]!;
  const textOf = (name: string) => note.getElementsByTagName(name)[0]!.textContent!;
  expect(["title", "created", "tag", "source-url", "mime", "file-name"].map(textOf)).toEqual([
    "Cats & dogs",
    "20230105T101010Z",
    "home & garden",
    "https://a.org/?a&b",
    "image/png",
    "cat.png",
  ]);
  expect(textOf("content")).toContain(`<en-note>\n${body}\n</en-note>`);
  expect(Buffer.from(textOf("data"), "base64").toString()).toBe("pixels");
});

it("writes pages for outliners", async () => {
  const { files, text } = await exportConversation("roam-json");
  const [page] = JSON.parse(text);
  expect(page).toMatchObject({ title: "About cats", children: [{ uid: "uid-2" }, {}, { uid: "uid-6" }] });
  expect(page.children[0]).toMatchObject({
    string: "User",
    children: [{ string: "Look: ![a cat](resources/cat.png)" }, {}, { string: "> Quoted", children: [] }],
  });
  expect(page.children[1]).toMatchObject({ string: "Assistant", children: [{ uid: "uid-5" }] });
  expect(files).toEqual(["About cats.json", "resources/cat.png"]);
});

it("gives a Markdown note back as it was, but takes in pictures from outside of its folder", async () => {
  const { add, run } = await openVault("obsidian");
  add(1, null, "Cats", { blockType: "file" });
  add(2, 1, "# About *cats*", { blockType: "heading", gapBefore: false });
  add(3, 2, "See ![](../cat.png)", { blockType: "paragraph", ...pictureAt("../cat.png") });
  const { files, read } = await run("markdown");
  expect(read("Cats.md")).toBe("# About *cats*\n\nSee ![](resources/cat.png)\n");
  expect(files).toEqual(["Cats.md", "resources/cat.png"]);
});

it("gives a page of Roam back as it was, with its pictures where they lie by now", async () => {
  const { add, run } = await openVault("roam-research");
  const address = "local-asset://garden/cat (1).png";
  add(1, null, "Cats", {});
  add(2, 1, `See ![a](${address}) and [^1]: Cats [[Dogs]]`, pictureAt(address));
  const { read } = await run("roam-json");
  const [page] = JSON.parse(read("Cats.json"));
  expect(page.children[0].string).toBe("See ![a](resources/cat.png) and [^1]: Cats [[Dogs]]");
});
