/*
 * Checks which files an export writes when each entry becomes a document of its own, and what
 * links and pictures turn into on the way. Each test fills a fresh vault through add and then
 * calls run, which exports it with documentPer set to "entry" and gives back the file names and a
 * way to read them. Blocks refer to each other by number: container names the id of the block
 * around them, and selections name ids too.
 */
import { expect, it } from "vitest";
import type { ExportSelection } from "../../../../shared/exports/export-selection.ts";
import { kestruneBlockParser } from "../../features/import-v2/parsing/parse-block.ts";
import { exportFromVault } from "../../features/import-v2/pipeline/testing/export-from-vault.ts";
import { DATASTORE, openExport } from "./testing/open-export.ts";

const PICTURE = `${"ab".repeat(32)}.png`;
/**
 * What more holds is laid beside entity, not into it, so processed_data or blockType end up at the
 * top level of the metadata.
 */
const metadata = (type: string, more = {}) => JSON.stringify({ entity: { type, properties: {} }, ...more });
const folder = { metadata: metadata("Collection") };
/**
 * Only is_entry sets an entry apart from a folder block here; a folder has metadata and nothing
 * else.
 */
const entry = (type: string, more = {}) => ({ is_entry: 1, metadata: metadata(type, more) });

async function openVault(datasource = "outlook-pst") {
  const opened = await openExport();
  const { vault, addBlock } = opened;
  // Without a WHERE this renames each datasource row, so the whole vault counts as coming from the
  // one source under test.
  vault.run("UPDATE datasource SET name = ?", datasource);
  const run = (targetFormat: string, selection?: ExportSelection) =>
    exportFromVault(opened, DATASTORE, targetFormat, {
      options: { documentPer: "entry", includeMetadata: false },
      ...(selection && { selection }),
    });
  const add = (id: number, { content = "", ...values }: { content?: string } & Record<string, unknown>) => {
    // The parser gets the block's metadata along with its text, and an empty object for blocks
    // that have none.
    const told = JSON.parse(String(values.metadata ?? "{}"));
    const { text, blocks, marks } = kestruneBlockParser(content, "markdown", told);
    const annotations = {
      annotations_blocks: JSON.stringify(blocks),
      annotations_marks: JSON.stringify(marks),
    };
    // The values come last, so a test may replace the annotations that were parsed from its
    // content.
    addBlock(id, { content, annotations_text: text, ...annotations, ...values });
  };
  return { add, run };
}

/** Mails and chats in folders, bookmarks in others, a note beside them that is no entry, and an empty folder. */
async function openFolders() {
  const { add, run } = await openVault();
  add(1, { content: "Mail", ...folder });
  // The files are expected in Mail/Inbox/2024: the folder block gives Mail, and the first part of
  // this path, Top, drops out.
  const inbox = { processed_data: { original_folder_path: "Top/Inbox/2024" } };
  add(2, { container: 1, content: "Re: Ferries?", ...entry("Email", inbox) });
  add(3, { container: 2, content: "At nine." });
  // Differs from block 2 in case alone, which many file systems ignore, so its file gets a number:
  // "re- ferries-" becomes "re- ferries--2".
  add(4, { container: 1, content: "re: ferries?", ...entry("Email", inbox) });
  add(5, { content: "Files", ...folder });
  add(6, { container: 5, content: "Trip", ...folder });
  add(7, { container: 6, content: "plan.pdf", ...entry("File") });
  // Keeps its name whole, while plan.pdf, an entry of type File, loses its ending.
  add(8, { container: 6, content: "v1.5", ...entry("Note") });
  // Another pair that differs in case alone, this time of folders: Trip keeps its name and this
  // one becomes trip-2.
  add(9, { container: 5, content: "trip", ...folder });
  add(10, { container: 9, content: "Chat", ...entry("Conversation") });
  // An entry within an entry gets no file of its own; only Chat is expected.
  add(11, { container: 10, content: "A part", ...entry("Event") });
  // No entry, yet it lies directly in a folder and so becomes a document too.
  add(12, { container: 5, content: "Loose words" });
  add(13, { container: 5, content: "Links", ...folder });
  // Bookmarks don't get a file each: those of Links and of the folder More within it all go into
  // Files/Links.
  add(14, { container: 13, content: "More", ...folder });
  add(15, { container: 14, content: "Ferries", ...entry("Bookmark") });
  add(16, { container: 13, content: "Trams", ...entry("Bookmark") });
  add(17, { content: "Empty", ...folder });
  return run;
}

it.each([
  ["markdown", "md"],
  ["html", "html"],
  ["enex", "enex"],
  ["roam-json", "json"],
])("gives each entry a document of its own, in the folders of its source: %s", async (format, extension) => {
  const run = await openFolders();
  // The order counts as well, since toEqual compares arrays item by item.
  expect((await run(format)).files).toEqual(
    [
      "Files/Links",
      "Files/Loose words",
      "Files/Trip/plan",
      "Files/Trip/v1.5",
      "Files/trip-2/Chat",
      "Mail/Inbox/2024/Re- Ferries-",
      "Mail/Inbox/2024/re- ferries--2",
    ].map((name) => `${name}.${extension}`),
  );
});

// Folders that all chosen entries share are left out of the paths. Blocks 7 and 8 both lie in
// Files/Trip, so only their own names remain; 7 and 10 share just Files, so Trip and trip-2 stay.
// A folder that was itself chosen keeps its name, as Trip does for block 6.
it.each<[string, number[], string[]]>([
  ["a folder", [6], ["Trip/plan.md", "Trip/v1.5.md"]],
  ["one entry", [7], ["plan.md"]],
  ["one of a mailbox", [2], ["Re- Ferries-.md"]],
  ["entries of one folder", [7, 8], ["plan.md", "v1.5.md"]],
  ["entries of several folders", [7, 10], ["Trip/plan.md", "trip-2/Chat.md"]],
  ["one bookmark", [15], ["Ferries.md"]],
  ["bookmarks of several folders", [15, 16], ["Links.md"]],
  ["parts of one entry", [3], ["At nine.md"]],
])("exports %s as people chose it", async (_, blockIds, expected) => {
  const run = await openFolders();
  expect((await run("markdown", { type: "block-ids", blockIds })).files).toEqual(expected);
});

it("leads from one document to another, and to its pictures, out of their folders", async () => {
  const { add, run } = await openVault("evernote");
  add(1, { content: "Trips", ...folder });
  add(2, { container: 1, content: "Lisbon", ...entry("Note") });
  // The target is a title in percent-encoding, "What runs?", while the file is called "What
  // runs-", so the link has to be matched by title and written with the file's name.
  add(3, { container: 2, content: `[Trams](kestrune://internal/${DATASTORE}/root/What%20runs%3F)` });
  const files = [
    { entity_properties: { asset_uri: "a.png", filename: "a.png", resource_uri: `res://${PICTURE}` } },
  ];
  add(4, { container: 2, content: "![a](a.png)", metadata: JSON.stringify({ component_entities: files }) });
  // Here the title is written as a slug: night-trams has to find the note "Night Trams".
  add(7, { container: 2, content: `[Runs](kestrune://internal/${DATASTORE}/root/night-trams)` });
  add(8, { container: 1, content: "Night Trams", ...entry("Note") });
  add(9, { container: 2, content: `[See](kestrune://internal/${DATASTORE}/block/uid-8)` });
  add(5, { content: "Towns", ...folder });
  add(6, { container: 5, content: "What runs?", ...entry("Note") });
  const { read } = await run("markdown");
  const text = read("Trips/Lisbon.md");
  expect(text).toContain("[Trams](<../Towns/What runs-.md>)");
  expect(text).toContain("[Runs](<./Night Trams.md>)");
  expect(text).toContain("[See](<./Night Trams.md>)");
  expect(text).toContain("![a](../resources/a.png)");
});

it("leads from one file of a folder to others, which are notes by now", async () => {
  const { add, run } = await openVault("filesystem");
  const file = { is_entry: 1, metadata: JSON.stringify({ entity: { type: "File", subtype: "filesystem" } }) };
  add(1, { content: "Files", ...folder });
  add(2, { container: 1, content: "Home.md", ...file });
  // Wiki links keep the words people saw: [[Why?]] becomes [[Why-|Why?]], with the new file name
  // as target and the old text behind the bar.
  add(3, { container: 2, content: "[Costs](sub/plan.pdf) and [[Why?]] [[plan.pdf]] ![sea](sea.jpg)" });
  add(4, { container: 1, content: "sub", ...folder });
  add(5, { container: 4, content: "plan.pdf", ...file });
  add(6, { container: 4, content: "Why?.md", ...file });
  add(7, { container: 1, content: "sea.jpg", ...file });
  const { read } = await run("markdown");
  expect(read("Files/Home.md")).toContain(
    "[Costs](./sub/plan.md) and [[Why-|Why?]] [[Files/sub/plan|plan.pdf]] ![sea](sea.jpg)",
  );
});

it("leads from one web page to others whose notes lay in folders", async () => {
  const { add, run } = await openVault("markdown");
  // Cuts off the folders and the ending, so "places/Plan A.md" gives "Plan A".
  const note = (path: string) => ({ source_uid: path, content: path.replace(/.*\/|\.md$/g, "") });
  const place = (relativePath: string) => ({ processed_data: { datasource: "markdown", relativePath } });
  // entries() counts from 0, hence id + 1 for the block ids 1 to 3.
  for (const [id, path] of ["Home.md", "places/Kyoto.md", "places/Plan A.md"].entries()) {
    add(id + 1, { ...note(path), ...entry("Document", place(path)) });
  }
  add(4, { container: 2, content: "[Costs](Plan%20A.md#may) [Home](../Home.md) [Gone](x.md)" });
  const { read } = await run("html");
  const text = read("places/Kyoto.html");
  expect(text).toContain('<a href="./Plan A.html">Costs</a> <a href="../Home.html">Home</a>');
});

it("has a web page load nothing from elsewhere, and lead only to what a browser opens", async () => {
  const { add, run } = await openVault("markdown");
  add(1, { content: "Home", ...entry("Document") });
  // A remote picture becomes a plain link, so nothing loads before someone clicks. Only the data:
  // picture stays an image. Targets with file:, search-ms: or no scheme leave just their text, and
  // a picture within a link leaves its alt text as the words of that link.
  const texts = [
    "![Map](https://evil.example/c.png?q=secret) ![Share](file://evil.example/s/x.png)",
    "![Dot](data:image/png;base64,AA==) ![Plain](//evil.example/c.png)",
    "[![Logo](https://shop.example/logo.png)](https://shop.example) [Find](search-ms:query=x)",
  ];
  for (const [index, content] of texts.entries()) add(index + 2, { container: 1, sequence: index, content });
  const { read } = await run("html");
  // Takes what stands between the list tags without the tags themselves. The dot stops at line
  // breaks, so this counts on each item having a line of its own.
  const items = read("Home.html").match(/(?<=<li>).*(?=<\/li>)/g);
  expect(items).toEqual([
    '<a href="https://evil.example/c.png?q=secret">Map</a> Share',
    '<img src="data:image/png;base64,AA==" alt="Dot"> Plain',
    '<a href="https://shop.example">Logo</a> Find',
  ]);
});

it.each([
  ["html", ["Home.html", "places/deep/Kyoto.html"]],
  ["markdown", ["Home.md", "places/deep/Kyoto.md"]],
])("puts notes into the folders in which they were found: %s", async (format, expected) => {
  const { add, run } = await openVault("markdown");
  for (const [id, path] of ["Home.md", "places/deep/Kyoto.md"].entries()) {
    // No folder block is added here, so the folders can come from relativePath alone.
    const told = { blockType: "file", processed_data: { datasource: "markdown", relativePath: path } };
    add(id + 1, { source_uid: path, content: path.replace(/.*\/|\.md$/g, ""), ...entry("Document", told) });
  }
  expect((await run(format)).files).toEqual(expected);
});

it("keeps paths short enough for every system, and what lies too deep together", async () => {
  const { add, run } = await openVault();
  // Each folder lies in the one before. With 22 or 23 characters a name plus slashes, all thirty
  // would make a path of 711 characters, far over the limit checked below.
  for (let id = 1; id <= 30; id++) {
    add(id, { container: id === 1 ? null : id - 1, content: `Level ${id} of the archive`, ...folder });
  }
  add(31, { container: 30, content: "Deep ".repeat(60), ...entry("Note") });
  // The same title of 300 characters as block 31, one folder higher up. Once both paths are
  // shortened they could meet, yet two files have to come out.
  add(32, { container: 29, content: "Deep ".repeat(60), ...entry("Note") });
  const { files } = await run("markdown");
  expect(files).toHaveLength(2);
  expect(Math.max(...files.map((name) => name.length))).toBeLessThan(185);
  expect(files[0]).toMatch(/^Level 1 of the archive\/Level 2 of the archive\//);
});
