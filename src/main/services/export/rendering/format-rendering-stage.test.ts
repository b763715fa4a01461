/*
 * Runs the whole rendering stage on small sets of blocks and checks the files it writes, the
 * result it leaves in the context, and the export queue. Most tests go through one helper, which
 * fills a working database, executes the stage and reads the written files back in the order of
 * the result. A block names the block it lies in as its container; one without a container is a
 * root and gets a document of its own, unless the layout or the format joins them. Many tests run
 * the same blocks through several formats, because each format has its own way to nest, escape and
 * leave out.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it, vi } from "vitest";
import { parse as parseYaml } from "yaml";
import type { MarkdownProjectionRequest } from "../../../../../shared/exports/export-options.ts";
import { FormatRenderingStage } from "./format-rendering-stage.ts";
import { openRendering, type TestBlock } from "./testing/open-rendering.ts";

const CHAT = { shape: ["chat", "container", "conversation"] };
const TEXT = { shape: ["document", "container", "note"] };
/**
 * The role is the fourth part of the shape. Without one the shape ends at "message", which makes a
 * turn whose speaker is unknown.
 */
const turn = (role?: string) => ({ shape: ["chat", "turn", "message", ...(role ? [role] : [])] });

async function render(
  blocks: readonly TestBlock[],
  targetFormat = "markdown",
  markdownProjection: MarkdownProjectionRequest = {},
) {
  const rendering = await openRendering(blocks, { targetFormat, options: { markdownProjection } });
  const { context, tempDb } = rendering;
  await new FormatRenderingStage().execute(context);
  const result = context.require("formatRendering");
  const files = result.renderedFiles.map((name) => readFileSync(join(context.renderDir, name), "utf8"));
  // The directory must hold exactly the files that the result names, so a file that is left over
  // or never reported fails every test that renders this way. toSorted copies, which keeps the
  // order of the documents in the result for the tests that check it.
  expect(readdirSync(context.renderDir).sort()).toEqual(result.renderedFiles.toSorted());
  return { ...rendering, result, files, queue: await tempDb.getExportQueueStatus() };
}

/**
 * Takes off the front matter. Without the m flag, ^ matches only at the start of the file, so a
 * "---" between joined documents stays in the body.
 */
const bodyOf = (text: string) => text.replace(/^---\n.*?\n---\n\n/s, "");

// Some tests set TZ; it would otherwise still hold in the tests after them.
afterEach(() => vi.unstubAllEnvs());

it("writes nothing when nothing is selected, and calls that no success", async () => {
  const { context } = await openRendering([]);
  // The helper cannot be used here, since it expects the stage to succeed. The second check makes
  // sure that not even an empty directory is left behind.
  await expect(new FormatRenderingStage().execute(context)).rejects.toThrow("There is nothing to export.");
  expect(existsSync(context.renderDir)).toBe(false);
});

it("gives documents with equal titles names of their own", async () => {
  // The first three differ only in case and would be one file on many file systems, so they are
  // numbered as equals while each keeps its own spelling. The last consists of characters that
  // file names cannot have everywhere; it becomes "---" and needs no number.
  const titles = ["Plan", "plan", "PLAN", "???"];
  const { result, queue } = await render(titles.map((content, index) => ({ id: index + 1, content })));
  expect(result.renderedFiles).toEqual(["Plan.md", "plan-2.md", "PLAN-3.md", "---.md"]);
  expect(queue.map(({ status }) => status)).toEqual(titles.map(() => "COMPLETED"));
});

it("never calls a message without text by its number", async () => {
  const metadata = { entity: { type: "Message" } };
  // The only thing left to name the message after, as it has no text. It must not end up in the
  // file name.
  const source_uid = "telegram_msg_telegram_chat_5_1";
  const { result } = await render([{ id: 1, content: "", source_uid, metadata }]);
  expect(result.renderedFiles).toEqual(["Untitled.md"]);
});

it("titles notes as people know them, with their tags and times at the top", async () => {
  const heading = { shape: ["document", "item", "heading"] };
  const note = (properties = {}) => ({ entity: { type: "Note", properties }, ...TEXT });
  // Block 4 covers the headings: "a\_" is the title "a_" as Markdown writes it, so it counts as a
  // repetition and goes, the empty heading goes too, and "b" stays one level below the title.
  // Block 3 is locked and says so in place of its text.
  const { files, result } = await render([
    { id: 1, content: "__init__", metadata: note({ tags: ["a b"], created_at: "2024-05-01T10:00:00.000Z" }) },
    { id: 2, content: "", metadata: note() },
    { id: 3, content: "Diary", metadata: { ...note(), processed_data: { is_locked: true } } },
    { id: 4, content: "a_", metadata: note() },
    { id: 5, container: 4, content: "a\\_", metadata: heading },
    { id: 6, container: 4, content: "", metadata: heading },
    { id: 7, container: 4, content: "b", metadata: heading },
  ]);
  expect(result.renderedFiles.slice(0, 2)).toEqual(["__init__.md", "Untitled.md"]);
  expect(files.map(bodyOf)).toEqual([
    "# \\_\\_init\\_\\_\n",
    "# Untitled\n",
    "# Diary\n\nThis was locked when it was imported.\n",
    "# a\\_\n\n## b\n",
  ]);
  // The front matter begins with "---", so the first part of the split is empty and the second is
  // the YAML.
  const [, properties] = files[0]!.split("---\n");
  expect(parseYaml(properties!)).toMatchObject({ tags: ["a b"], created: "2024-05-01T10:00:00.000Z" });
});

// An empty heading comes before the one that repeats the title, so the repetition must be found
// even when it is not the first block. Only the repetition has to vanish: the empty heading still
// leaves an empty paragraph in enex and an empty string in Roam, and nothing in the other two.
it.each([
  ["markdown", "# Cake", "---\n\n# Cake\n\nFlour\n"],
  ["html", "Cake", '<h1 class="depth-0">Cake</h1>\n<ul>\n<li>Flour</li>'],
  ["enex", "<h1>Cake</h1>", "<en-note>\n<p></p>\n<p>Flour</p>"],
  ["roam-json", "Cake", '"string": "",\n        "children": []\n      },\n      {\n        "uid": "uid-4"'],
])("leaves out the heading with which a note repeats its title: %s", async (format, heading, expected) => {
  // The heading in the form that each format gives it. The title has to be recognised through "# "
  // or <h1> as well as in plain text.
  const written = { transformed_content: heading };
  const { files } = await render(
    [
      { id: 1, content: "Cake", metadata: TEXT },
      { id: 2, container: 1, content: "", metadata: { blockType: "heading" } },
      { id: 3, container: 1, content: "Cake", metadata: { blockType: "heading" }, written },
      { id: 4, container: 1, content: "Flour" },
    ],
    format,
  );
  expect(files[0]).toContain(expected);
});

it("puts what lies below the heading that repeats the title in its place", async () => {
  const heading = (id: number, container: number, content: string) => ({
    id,
    container,
    content,
    metadata: { blockType: "heading" },
  });
  // Block 2 repeats the title and is dropped, but blocks 3 and 4 lie in it. They move up to the
  // page itself, ahead of B, and block 5 stays within A.
  const { files } = await render(
    [
      { id: 1, content: "Other", metadata: TEXT },
      heading(2, 1, "Other"),
      { id: 3, container: 2, content: "One." },
      heading(4, 2, "A"),
      { id: 5, container: 4, content: "Text of A." },
      heading(6, 1, "B"),
      { id: 7, container: 6, content: "Text of B." },
    ],
    "roam-json",
  );
  // Turns the page into a short outline: a block without children becomes its text, any other an
  // object with its text as the key.
  const textOf = ({ string, children }: { string: string; children: never[] }): unknown =>
    children.length > 0 ? { [string]: children.map(textOf) } : string;
  const [page] = JSON.parse(files[0]!);
  expect(page.children.map(textOf)).toEqual(["One.", { A: ["Text of A."] }, { B: ["Text of B."] }]);
});

// A title is a single line. If that is the whole text, the page needs no children; with further
// lines the full text follows as one child, or everything after the first line would be lost. The
// empty object in the table only sets how many children to expect.
it.each([
  ["Boats float", []],
  ["Two things:\n1. Boats float\n2. Stones don't", [{}]],
])("has the whole text on a page that shows only its title: %j", async (content, expected) => {
  const { files } = await render([{ id: 1, content }], "roam-json");
  const [page] = JSON.parse(files[0]!);
  expect(page.title).toBe(content.split("\n")[0]);
  expect(page.children).toMatchObject(expected.map(() => ({ string: content })));
});

it("writes conversations turn by turn", async () => {
  // Block 3 has a shortened text of its own, and block 4 below it has the full one, so only the
  // latter is written. Block 5 contains just a placeholder: its turn gets a heading and no text.
  // Block 6 has no shape at all and is still a turn, as its metadata names a speaker.
  const { files, result } = await render([
    { id: 1, content: "Trip", metadata: CHAT },
    { id: 2, container: 1, content: "Where to?", metadata: turn("user") },
    { id: 3, container: 1, content: "To…", metadata: turn("assistant") },
    { id: 4, container: 3, content: "To Kyoto:\n\n\n\n```\na\n\n\nb\n```" },
    { id: 5, container: 1, content: "<assistant_message>", metadata: turn() },
    {
      id: 6,
      container: 1,
      content: "Hi",
      metadata: { processed_data: { speaker: "ann", timestamp: "0:03" } },
    },
    { id: 7, content: "Empty", metadata: CHAT },
  ]);
  // Runs of empty lines shrink to one in the text, but those within the code fence must survive as
  // they are.
  expect(files.map(bodyOf)).toEqual([
    "# Trip\n\n## User\n\nWhere to?\n\n## Assistant\n\nTo Kyoto:\n\n```\na\n\n\nb\n```\n\n## Unknown\n\n## ann, 0:03\n\nHi\n",
    "# Empty\n",
  ]);
  // toMatchObject compares the length of arrays too, so this also proves that the other turns
  // cause no notes.
  expect(result.markdownProjection!.lossinessNotes).toMatchObject([
    { code: "CHAT_ROLE_MISSING", blockId: 5 },
    { code: "CHAT_TURNS_MISSING", blockId: 7 },
  ]);
});

it.each([
  ["markdown", "# Groups\n\nChoir\n\n  **Ann, Fri, 01 Mar 2024 09:00:00 GMT**\n\n  Cake?\n"],
  ["html", "<li>Choir</li>\n<ul>\n<li>Ann, Fri, 01 Mar 2024 09:00:00 GMT</li>\n<ul>\n<li>Cake?</li>"],
])("tells who speaks in chats that lie in a folder, and when: %s", async (format, expected) => {
  // The third block is a turn of a chat that is not the root. Headings belong to turns of a root
  // chat; here a line with the name and time stands above the text, bold in Markdown, and the text
  // is nested with it.
  const metadata = {
    ...turn("group"),
    entity: { type: "Message", properties: { sender_name: "Ann", timestamp: "2024-03-01T09:00:00Z" } },
  };
  const { files } = await render(
    [
      { id: 1, content: "Groups", metadata: { shape: ["structural", "container", "folder"] } },
      { id: 2, container: 1, content: "Choir", metadata: CHAT },
      { id: 3, container: 2, content: "Cake?", metadata },
    ],
    format,
  );
  expect(files[0]).toContain(expected);
});

it("tells who wrote a mail to whom, and when", async () => {
  const envelope = { from: "bo@a.org", from_name: "Bo", to: ["ann@a.org", "cy@a.org"], to_names: ["", "Cy"] };
  // The body is compared as a whole below, so a line that told of this recipient would fail the
  // test.
  const hidden = { bcc: ["di@a.org"] };
  const metadata = {
    processed_data: { blockType: "email-envelope" },
    envelope: { ...envelope, ...hidden, date: "2020-03-02T09:00:00Z" },
  };
  const { files } = await render([
    { id: 1, content: "Ferries", metadata: { shape: ["document", "entry", "email"] } },
    { id: 2, container: 1, content: "Ferries", metadata },
  ]);
  // Two spaces before a line break keep the lines apart in Markdown, which would otherwise join
  // them into one paragraph.
  expect(bodyOf(files[0]!)).toBe(
    "# Ferries\n\nFrom: Bo (bo@a.org)  \nTo: ann@a.org, Cy (cy@a.org)  \nDate: Mon, 02 Mar 2020 09:00:00 GMT\n",
  );
});

// In Markdown the line with a bare ">" holds one quotation together, while the empty line before
// "> c" ends it. Without that difference the two neighbours would merge.
it.each([
  ["markdown", "\n> a\n>\n> > b\n\n> c\n"],
  [
    "html",
    '<li class="quote"><blockquote><ul>\n<li>a</li>\n<li class="quote"><blockquote><ul>\n<li>b</li>\n</ul></blockquote></li>\n</ul></blockquote></li>\n<li class="quote"><blockquote><ul>\n<li>c</li>',
  ],
  [
    "enex",
    "<blockquote>\n<p>a</p>\n<blockquote>\n<p>b</p>\n</blockquote>\n</blockquote>\n<blockquote>\n<p>c</p>",
  ],
  ["roam-json", '"string": "> b"'],
])("keeps texts within their quotations, and those apart: %s", async (format, expected) => {
  const quote = { blockType: "blockquote" };
  // Block 2 has the text of its whole quotation, and blocks 3 to 5 have the same text in parts.
  // Each part must appear once, at its own depth.
  const { files } = await render(
    [
      { id: 1, content: "Letter" },
      { id: 2, container: 1, content: "a\n\n> b", metadata: quote },
      { id: 3, container: 2, content: "a" },
      { id: 4, container: 2, content: "b", metadata: quote },
      { id: 5, container: 4, content: "b" },
      { id: 6, container: 1, content: "c", metadata: quote },
      { id: 7, container: 6, content: "c" },
    ],
    format,
  );
  expect(files[0]).toContain(expected);
});

it("puts what lies below an item of a list into it, in notes", async () => {
  // Each item comes as a complete list of its own, already closed. What lies below it has to go in
  // before the closing </li>, not after the list.
  const item = (id: number, container: number, text: string) => ({
    id,
    container,
    content: text,
    written: { transformed_content: `<ul><li>${text}</li></ul>` },
  });
  const blocks = [{ id: 1, content: "Trip" }, item(2, 1, "a"), item(3, 2, "b"), item(5, 1, "d")];
  const text = { id: 4, container: 3, content: "c" };
  // Blocks are given in the order of reading, so the text with id 4 goes in right after block 3,
  // in which it lies, and before block 5.
  const { files } = await render([...blocks.slice(0, 3), text, ...blocks.slice(3)], "enex");
  expect(files[0]!.replaceAll("\n", "")).toContain(
    "<ul><li>a<ul><li>b<p>c</p></li></ul></li></ul><ul><li>d</li></ul></en-note>",
  );
});

// Depth decides the level: the root is the title, Sea is at level 2 and North at level 3. The
// bookmark is no folder and stays plain text.
it.each([
  ["markdown", "# Bookmarks\n\n## Sea\n\n### North\n\n  Ferries\n"],
  ["html", "<li><b>Sea</b></li>\n<ul>\n<li><b>North</b></li>\n<ul>\n<li>Ferries</li>"],
  ["enex", "<h2>Sea</h2>\n<h3>North</h3>\n<p>Ferries</p>"],
  ["roam-json", '],\n            "heading": 3\n'],
])("tells the folders of bookmarks from their titles: %s", async (format, expected) => {
  // These blocks have no shape, so they can only be told from bookmarks by their entity.
  const folder = { entity: { type: "Collection", subtype: "bookmark-collection" } };
  const blocks = [
    { id: 1, content: "Bookmarks", metadata: folder },
    { id: 2, container: 1, content: "Sea", metadata: folder },
    { id: 3, container: 2, content: "North", metadata: folder },
    { id: 4, container: 3, content: "Ferries" },
  ];
  expect((await render(blocks, format)).files[0]).toContain(expected);
});

it("repeats no title in a note because of the address in it", async () => {
  const content = "Mend https://a.org/?a=1&b=2";
  const address = "https://a.org/?a=1&amp;b=2";
  // The written form has "&amp;" where the content has a plain "&". The two have to be compared as
  // the same text, or the note would show its title again as its body.
  const written = { transformed_content: `Mend <a href="${address}">${address}</a>` };
  const { files } = await render([{ id: 1, content, written }], "enex");
  expect(files[0]).toContain("<en-note>\n</en-note>");
});

const details = (type: string, properties: object, original = {}) => ({
  entity: { type, properties },
  original,
});

// The address has characters that Markdown and HTML treat specially. Markdown keeps it unescaped
// between angle brackets, the formats made of markup escape the "&", and Roam takes it as it is.
it.each([
  ["markdown", "Ferries\n\n  <https://a.org/_x_?a=1&b=2>\n"],
  ["html", '<a href="https://a.org/_x_?a=1&amp;b=2">https://a.org/_x_?a=1&amp;b=2</a>'],
  ["enex", "<p>https://a.org/_x_?a=1&amp;b=2</p>"],
  ["roam-json", '"https://a.org/_x_?a=1&b=2"'],
])("tells where a bookmark leads to: %s", async (format, expected) => {
  const metadata = details("Bookmark", { url: "https://a.org/_x_?a=1&b=2" });
  const blocks = [
    { id: 1, content: "Bookmarks" },
    { id: 2, container: 1, content: "Ferries", metadata },
  ];
  expect((await render(blocks, format)).files[0]).toContain(expected);
});

// Tokyo is nine hours ahead of UTC, so 01:00 to 02:30 becomes 10:00–11:30. Both ends fall on one
// day there, which is why the day is written once.
it("tells when and where an event is, also when it is exported alone", async () => {
  const start = "2024-03-01T01:00:00Z";
  const properties = { start_datetime: start, end_datetime: "2024-03-01T02:30:00Z", location: "Town hall" };
  const description = 'Please<br>bring <a href="https://a.org/_x_">the <b>scores</b></a>.';
  const metadata = details(
    "Event",
    { ...properties, description },
    {
      start,
      timezone: "Asia/Tokyo",
      rrule: { FREQ: "WEEKLY" },
      attach: [{ params: { FILENAME: "Map" }, val: "https://a.org/map" }, "CID:1"],
    },
  );
  const { files } = await render([{ id: 1, content: "Choir", metadata }]);
  // The description is HTML: its line break becomes a Markdown one, and the link keeps its target
  // but loses the bold within its text.
  expect(bodyOf(files[0]!)).toBe(
    "# Choir\n\nWhen: Fri, 1 March 2024, 10:00–11:30 (Asia/Tokyo)  \nRepeats: Every week  \nWhere: Town hall  \nAttached: Map  \n<https://a.org/map>\n\nPlease  \nbring [the scores](https://a.org/_x_).\n",
  );
  const asPage = await render([{ id: 1, content: "Choir", metadata }], "html");
  expect(asPage.files[0]).toContain('bring <a href="https://a.org/_x_">the scores</a>.');
});

it("tells when and where the meeting is that a mail cancels", async () => {
  // The appointment names no time zone, so the one of the computer is used and must be fixed here.
  // Berlin is an hour ahead of UTC on that day: 16:00 becomes 17:00. With no end given, the time
  // follows "at" instead of being a range.
  vi.stubEnv("TZ", "Europe/Berlin");
  const appointment = { startDate: "2024-03-12T16:00:00.000Z", location: "Room 5" };
  const metadata = details("Email", { appointment });
  const { files } = await render([{ id: 1, content: "Canceled: Board", metadata }]);
  expect(bodyOf(files[0]!)).toBe(
    "# Canceled: Board\n\nWhen: Tue, 12 March 2024 at 17:00 (Europe/Berlin)  \nWhere: Room 5\n",
  );
});

it("tells an appointment of Outlook once, in the time of this computer", async () => {
  vi.stubEnv("TZ", "Europe/Berlin");
  const startDate = "2024-03-01T09:00:00.000Z";
  const endDate = "2024-03-01T10:30:00.000Z";
  const original = { requiredAttendees: "Ann; Bob", originalFolderPath: "Archive/Calendar" };
  const metadata = details("Event", { startDate, endDate, location: "Town hall" }, original);
  // The second block tells the same start, end and place again as plain text. As the body is
  // compared in full, none of its lines may appear next to those made from the properties of the
  // event.
  const { files } = await render([
    { id: 1, content: "Choir", metadata },
    {
      id: 2,
      container: 1,
      content: `Start: ${startDate}\nEnd: ${endDate}\nLocation: Town hall`,
      metadata: { processed_data: { blockType: "calendar-details" } },
    },
  ]);
  expect(bodyOf(files[0]!)).toBe(
    "# Choir\n\nWhen: Fri, 1 March 2024, 10:00–11:30 (Europe/Berlin)  \nWhere: Town hall  \nGuests: Ann; Bob  \nFolder: Calendar\n",
  );
});

// The line of kind "group" lies between the two others in the card, and nothing of it may be left:
// the website has to follow the birthday directly.
it.each([
  ["markdown", "# Ann\n\nBirthday: 12 April 1985\n\nWebsite: <https://a.org/_x_>\n"],
  ["html", '<li>Birthday: 12 April 1985</li>\n<li>Website: <a href="https://a.org/_x_">'],
])("says what each line of a contact’s card is: %s", async (format, expected) => {
  const line = (id: number, kind: string, content: string, normalized: object) => ({
    id,
    container: 1,
    content,
    metadata: {
      shape: ["list", "item", "contact-detail", kind],
      normalized,
      processed_data: { blockType: "contact-detail" },
    },
  });
  const { files } = await render(
    [
      { id: 1, content: "Ann", metadata: { shape: ["list", "item", "contact"] } },
      line(2, "birthday", "1985-04-12", { date: "1985-04-12" }),
      line(3, "group", "item1", { group: "item1" }),
      line(4, "url", "https://a.org/_x_", { url: "https://a.org/_x_" }),
    ],
    format,
  );
  expect(bodyOf(files[0]!)).toContain(expected);
});

// The last part of the shape differs, and one of the values is even the role "user". The name of
// the sender goes before all of them, so the heading is the same each time.
it.each(["group", "reply", "user"])("tells who said what when in a chat of people: %s", async (kind) => {
  const properties = { sender_name: "Ann", timestamp: "2024-03-01T09:00:00Z" };
  const entity = { type: "Message", properties };
  const { files } = await render([
    { id: 1, content: "Choir", metadata: CHAT },
    { id: 2, container: 1, content: "Cake?", metadata: { ...turn(kind), entity } },
  ]);
  expect(bodyOf(files[0]!)).toBe("# Choir\n\n## Ann, Fri, 01 Mar 2024 09:00:00 GMT\n\nCake?\n");
});

it.each([
  ["markdown", "## Assistant\n\nThought about it\n\n  Trams run.\n\nYes.\n"],
  ["html", "<li>Thought about it</li>\n<ul>\n<li>Trams run.</li>\n</ul>\n<li>Yes.</li>"],
])("tells thoughts from answers, and each once: %s", async (format, expected) => {
  const shape = ["chat", "turn", "message", "assistant", "thinking"];
  // The turn itself is marked as thinking, yet its text is the answer. The thought is in block 3
  // and again in block 4 below it, the answer in blocks 2 and 5; each may appear only once, with
  // the thought first and nested below its label.
  const { files } = await render(
    [
      { id: 1, content: "Trams", metadata: CHAT },
      { id: 2, container: 1, content: "Yes.", metadata: { shape } },
      {
        id: 3,
        container: 2,
        content: "Trams run.",
        metadata: { shape, processed_data: { blockType: "assistant_thinking" } },
      },
      { id: 4, container: 3, content: "Trams run." },
      { id: 5, container: 2, content: "Yes." },
    ],
    format,
  );
  expect(files[0]).toContain(expected);
});

// The first line of the text is the title and is not repeated, but what follows it has to stay
// although the block has nothing below it. In enex a picture that stands free is put into a div.
it.each([
  ["markdown", "![](resources/cake.png)", "# Cake\n\n![](resources/cake.png)\n"],
  ["roam-json", "![](resources/cake.png)", '"string": "![](resources/cake.png)"'],
  ["enex", '<en-media type="image/png" hash="ab"/>', '<div><en-media type="image/png" hash="ab"/></div>'],
  ["enex", '<a href="https://a.org/">a</a>', '<a href="https://a.org/">a</a>'],
])("keeps the picture or link of a text that is exported alone: %s", async (format, picture, expected) => {
  const written = { transformed_content: `Cake\n\n${picture}` };
  const { files } = await render([{ id: 1, content: "Cake", written }], format);
  expect(files[0]).toContain(expected);
});

it("writes a table once, though its rows are blocks as well", async () => {
  const part = (blockType: string) => ({ processed_data: { blockType } });
  // The table block already has all rows in its text, so the rows and cells below it are passed
  // over. Block 5 shows that this ends with the table and does not swallow what comes next.
  const { files } = await render([
    { id: 1, content: "Games", metadata: TEXT },
    { id: 2, container: 1, content: "| a |\n| --- |", metadata: part("table") },
    { id: 3, container: 2, content: "a", metadata: part("table-row") },
    { id: 4, container: 3, content: "a", metadata: part("table-cell") },
    { id: 5, container: 1, content: "After" },
  ]);
  expect(bodyOf(files[0]!)).toBe("# Games\n\n| a |\n| --- |\n\nAfter\n");
});

const storedAs = (letter: string) => `${letter.repeat(64)}.png`;
/**
 * Makes the metadata of a block that comes with files: a name that people see, and the longer name
 * under which each file is stored.
 */
const naming = (...letters: string[]) => ({
  component_entities: letters.map((letter) => ({
    entity_properties: {
      asset_uri: `${letter}.png`,
      filename: `${letter}.png`,
      resource_uri: `res://${storedAs(letter)}`,
    },
  })),
});

it("shows the files that come with a message, once", async () => {
  const a = "![a](resources/a.png)";
  const b = "![b.png](resources/b.png)";
  // Blocks 2 and 3 both name file a, and the text of block 3 shows it, so it is not added again.
  // Nothing shows b, so it is linked at the end of the turn. Block 4 is another turn and shows b
  // once more: "once" holds for a message, not for the document.
  const { files } = await render([
    { id: 1, content: "Trip", metadata: CHAT },
    { id: 2, container: 1, content: "Look…", metadata: { ...turn("user"), ...naming("a", "b") } },
    { id: 3, container: 2, content: `Look: ${a}`, metadata: naming("a") },
    { id: 4, container: 1, content: "<message>", metadata: { ...turn("user"), ...naming("b") } },
  ]);
  expect(bodyOf(files[0]!)).toBe(`# Trip\n\n## User\n\nLook: ${a}\n\n${b}\n\n## User\n\n${b}\n`);
});

it.each([
  ["markdown", "# Ann\n\nHi\n\n![a.png](resources/a.png)\n"],
  ["html", '<li>Hi</li>\n<li><img src="resources/a.png" alt="a.png"></li>'],
  ["enex", `<p>Hi</p>\n<en-media type="image/png" hash="${"a".repeat(32)}"/>`],
  ["roam-json", '"string": "![a.png](resources/a.png)"'],
])("links a file at the end of its entry if no text shows it: %s", async (format, expected) => {
  const { files } = await render(
    [
      { id: 1, content: "Ann", metadata: { ...TEXT, ...naming("a") } },
      { id: 2, container: 1, content: "Hi" },
    ],
    format,
  );
  expect(files[0]).toContain(expected);
});

it("links a file that is called like the beginning of another one", async () => {
  // Both files are called "Plan", so the second gets the place "Plan-2". The text links to that
  // one only. A plain search for "resources/Plan" would find it there as well and take the first
  // file for shown; its link has to follow at the end.
  const component_entities = ["a", "b"].map((letter) => ({
    entity_properties: { filename: "Plan", resource_uri: `res://${letter.repeat(64)}` },
  }));
  const text = { id: 2, container: 1, content: "See [it](resources/Plan-2)" };
  const { files } = await render([
    { id: 1, content: "Ann", metadata: { ...TEXT, component_entities } },
    text,
  ]);
  expect(bodyOf(files[0]!)).toBe(`# Ann\n\n${text.content}\n\n[Plan](resources/Plan)\n`);
});

it("joins all documents in one file below one description", async () => {
  const blocks = [
    { id: 1, content: "One", metadata: TEXT },
    { id: 2, container: 1, content: "a", metadata: { blockType: "heading" } },
    { id: 3, content: "Two", metadata: CHAT },
  ];
  const { files, queue, result } = await render(blocks, "markdown", { artifactLayout: "single-file" });
  expect(result.renderedFiles).toEqual(["export.md"]);
  // The heading in the first document stays below its title, and a line divides the documents.
  // Neither brings front matter of its own.
  expect(bodyOf(files[0]!)).toBe("# One\n\n## a\n\n---\n\n# Two\n");
  expect(parseYaml(files[0]!.split("---\n")[1]!)).toMatchObject({
    projection: { template: "aggregate", artifact_layout: "single-file" },
    artifact: { template: "aggregate", root_block_ids: [1, 3], block_count: 3 },
  });
  // Counted in bytes, not characters. Both roots are in the same file, so each entry of the queue
  // has the size of the whole.
  const file_size = Buffer.byteLength(files[0]!);
  expect(queue).toMatchObject(
    [1, 3].map((root_block_id) => ({ root_block_id, file_size, status: "COMPLETED" })),
  );
});

it("makes a file for each kind of document", async () => {
  const blocks = [
    { id: 1, content: "One", metadata: TEXT },
    { id: 2, content: "Two", metadata: CHAT },
    { id: 3, content: "Three", metadata: TEXT },
  ];
  const { result } = await render(blocks, "markdown", { artifactLayout: "by-template" });
  // Roots 1 and 3 share a file although the chat lies between them, and they keep their order in
  // it.
  expect(result.markdownProjection).toMatchObject({
    artifacts: [
      { filename: "conversation.md", rootBlockIds: [2] },
      { filename: "document.md", rootBlockIds: [1, 3] },
    ],
    templates: [
      { id: "conversation", artifactCount: 1 },
      { id: "document", artifactCount: 1 },
    ],
  });
});

it.each(["per-root", "single-file"] as const)(
  "fails when no tree can be written: %s",
  async (artifactLayout) => {
    // No template has this id, so each attempt to write the tree fails.
    const markdownProjection = { artifactLayout, templateHints: { forceTemplateId: "poem" } };
    const { context, tempDb } = await openRendering([{ id: 1, content: "a" }], {
      options: { markdownProjection },
    });
    // One tree that fails is a warning, and the stage goes on; it throws only once nothing at all
    // has been written. The warning and the count of failed trees must still be there afterwards,
    // as they tell which root it was.
    await expect(new FormatRenderingStage().execute(context)).rejects.toThrow(
      "produced no files for 1 selected",
    );
    expect(context.warnings).toMatchObject([{ code: "TREE_RENDER_FAILED", details: { rootId: 1 } }]);
    expect(tempDb.countFailedTrees()).toBe(1);
  },
);

it.each(["html", "enex"])(
  "names a document after its text where its source only has a number: %s",
  async (format) => {
    const source_uid = "67a3c0de-1b2c-4d5e-8f90-123456789abc";
    const { files } = await render([{ id: 1, content: "Trip to Kyoto", source_uid }], format);
    expect(files[0]).toContain("<title>Trip to Kyoto</title>");
  },
);

it("nests lists in pages", async () => {
  const { files } = await render(
    [
      { id: 1, content: "r & s" },
      { id: 2, container: 1, content: "a" },
      { id: 3, container: 2, content: "<b>" },
      { id: 4, container: 1, content: "c" },
    ],
    "html",
  );
  // The inner list follows the closed item instead of standing inside it. Titles and texts are
  // both escaped, so "<b>" shows as text.
  expect(files[0]).toMatch(
    /<h1 class="depth-0">r &amp; s<\/h1>\n<ul>\n<li>a<\/li>\n<ul>\n<li>&lt;b&gt;<\/li>\n<\/ul>\n<li>c<\/li>\n<\/ul>\n<\/body>/,
  );
});

it.each([
  ["html", '<li>a</li>\n<ul>\n<li>b</li>\n</ul>\n<li class="quote"><blockquote><ul>\n<li>c</li>'],
  ["enex", "<ul><li>a<ul><li>b</li></ul></li></ul>\n<blockquote>\n<p>c</p>"],
])(
  "keeps in an item of a message’s list what belongs to it, and nothing else: %s",
  async (format, expected) => {
    // All pieces have the same container, so only these paths tell what belongs together: "2", "3"
    // begins with the path of the first item and goes into it. The quotation has the path "4",
    // which closes the list before it.
    const piece = (blockType: string, ...idPath: string[]) => ({ blockType, idPath });
    const item = (text: string) => ({
      transformed_content: format === "enex" ? `<ul><li>${text}</li></ul>` : text,
    });
    const { files } = await render(
      [
        { id: 1, content: "r" },
        { id: 2, container: 1, content: "a", metadata: piece("listItem", "2"), written: item("a") },
        { id: 3, container: 1, content: "b", metadata: piece("listItem", "2", "3"), written: item("b") },
        { id: 4, container: 1, content: "c", metadata: piece("blockquote", "4") },
        { id: 5, container: 4, content: "c", metadata: piece("paragraph", "4", "5") },
      ],
      format,
    );
    expect(files[0]).toContain(expected);
  },
);

it("puts no paragraph of a note into another", async () => {
  // The text has a paragraph in the middle, and HTML allows no <p> within another. A div goes
  // around it instead.
  const written = { transformed_content: "[cat]<p>a</p>" };
  const { files } = await render(
    [
      { id: 1, content: "r" },
      { id: 2, container: 1, content: "a", written },
    ],
    "enex",
  );
  expect(files[0]).toContain("\n<div>[cat]<p>a</p></div>\n");
});

// All trees go into one file, so the queue has one entry, under the first root and with the blocks
// of both.
it("writes one table, with a single row in the queue", async () => {
  const { files, queue, progress } = await render(
    [
      { id: 1, content: 'a "b",\nc' },
      { id: 2, content: "d" },
    ],
    "csv",
  );
  // The content has a line break of its own, so the file cannot be split by lines. What follows
  // the id and uid of the first block is checked instead: the field is in quotes, and the quotes
  // in it are doubled.
  expect(files[0]!.split("\n1,uid-1,")[1]).toMatch(/^"a ""b"",\nc",,0,,,notes,/);
  expect(queue).toMatchObject([
    { root_block_id: 1, block_count: 2, filename: "blocks.csv", status: "COMPLETED" },
  ]);
  expect(progress.slice(0, 2)).toEqual(["83 Streamed 1/2 trees to CSV", "90 Streamed 2/2 trees to CSV"]);
});

it("lets the first of two notes have the place that both want for different pictures", async () => {
  const note = (id: number, link: string, letter: string) => {
    const file = { asset_uri: link, filename: link, resource_uri: `res://${storedAs(letter)}` };
    const metadata = { component_entities: [{ entity_properties: file }] };
    return { id, source_uid: `${id}.md`, content: `![](${link})`, metadata };
  };
  // The second name differs from the first only in case and belongs to another picture, so it has
  // to go elsewhere. The third wants the same place for the same picture and can share it.
  const notes = [note(1, "map.png", "a"), note(2, "Map.png", "b"), note(3, "map.png", "a")];
  const { context, tempDb } = await openRendering(notes, {}, "markdown");
  await new FormatRenderingStage().execute(context);
  const { renderedFiles } = context.require("formatRendering");
  expect(renderedFiles.map((name) => readFileSync(join(context.renderDir, name), "utf8"))).toEqual([
    "![](map.png)\n",
    "![](resources/Map.png)\n",
    "![](map.png)\n",
  ]);
  // Two rows for three notes: a place is kept for each stored file, not for each link.
  expect(tempDb.execute("SELECT * FROM file_places")).toEqual([
    { name: storedAs("a"), path: "map.png" },
    { name: storedAs("b"), path: "resources/Map.png" },
  ]);
});

it("writes huge trees while it reads them, and tells what they lose", async () => {
  // Enough rows to get past the first check for cancellation, which comes after 1000. The item at
  // index 1400 has the id 1402, and its marks are broken JSON.
  const items = Array.from({ length: 1500 }, (_, index) => ({
    id: index + 2,
    container: 1,
    content: `t${index}`,
    ...(index === 1400 && { annotations_marks: "{", written: { lossiness_score: 0.1 } }),
  }));
  const { files, result } = await render([{ id: 1, content: "Huge", metadata: TEXT }, ...items]);
  // The title and 1500 texts, so the block with broken marks is still written; it only loses its
  // marks and is noted below.
  expect(bodyOf(files[0]!).split("\n\n")).toHaveLength(1501);
  expect(result.markdownProjection!.lossinessNotes).toMatchObject([
    { code: "ANNOTATION_MARKS_PARSE_FAILED", blockId: 1402 },
  ]);
});
