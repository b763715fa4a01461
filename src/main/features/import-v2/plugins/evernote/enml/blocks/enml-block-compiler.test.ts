/*
 * Sends small note bodies through note processing and the blockifier, then compares the contents,
 * ids, containers and metadata of the resulting blocks. `blocksOf` keeps the order that the code
 * needs: `processEnexNote` prepares the note in place, and only then does the blockifier read it.
 * A blockifier carries state from note to note, so tests about clashing ids or shared files pass
 * in one of their own, while the others get a fresh one per call. The last tests take block ids
 * apart with `BlockIdGenerator` alone.
 */
import { describe, expect, it } from "vitest";
import type { EnexNote } from "../../enex/enex-note.ts";
import { processEnexNote } from "../../notes/process-enex-note.ts";
import { createAttachment, createNote } from "../../testing/parsed-note.ts";
import { BlockIdGenerator } from "./block-id-generator.ts";
import { EnexBlockifier } from "./enex-blockifier.ts";

/**
 * Its attributes stand in the order in which `serializeEnMedia` writes them, so the same text
 * serves as input and as expected output.
 */
const MEDIA = '<en-media type="image/png" hash="ab"/>';

function blocksOf(note: EnexNote, blockifier = new EnexBlockifier({ outputDir: "/unused" })) {
  processEnexNote(note);
  return blockifier.processNote(note);
}

/**
 * Drops the first block, which stands for the note and has its title as content, not ENML.
 */
const contentsOf = (body: string): string[] =>
  blocksOf(createNote(body))
    .slice(1)
    .map(({ content }) => content);

describe("the blocks of a note", () => {
  // In the first row, "a" and the bold "b" are gathered until the div begins and get a div around
  // them. The div with "c" is kept as it is, and " d" is wrapped once the children run out. The
  // list is compared whole, so a surplus empty block would fail too.
  it.each([
    [
      "loose text between blocks",
      "a<b>b</b><div>c</div> d",
      ["<div>a<b>b</b></div>", "<div>c</div>", "<div> d</div>"],
    ],
    ["nothing but loose text", "a<br/>b", ["<en-note>a<br/>b</en-note>"]],
    ["text around a block", "<div>a<div>b</div>c</div>", ["<div>a</div>", "<div>b</div>", "<div>c</div>"]],
    [
      "lists and tables as a whole",
      "<ul><li>a</li><ul><li>b</li></ul></ul>",
      ["<ul><li>a</li><ul><li>b</li></ul></ul>"],
    ],
    ["frames", '<div style="border:1px solid"><div>a</div></div>', ["<div>a</div>"]],
    ["empty lines", "<div>a</div><div><br/></div>", ["<div>a</div>", "<div><br/></div>"]],
    ["pictures on lines of their own", `<div>a</div><div>${MEDIA}<br/></div>`, ["<div>a</div>", MEDIA]],
    ["pictures within text", `<div>a ${MEDIA} b</div>`, [`<div>a ${MEDIA} b</div>`]],
    [
      "a link around paragraphs",
      '<a href="x"><div>a</div><div>b</div></a>',
      ['<a href="x"><div>a</div></a>', '<a href="x"><div>b</div></a>'],
    ],
    [
      "secrets",
      '<div>a <en-crypt cipher="AES" length="128">RU5D</en-crypt> b</div>',
      ["<div>a </div>", '<en-crypt cipher="AES" length="128">RU5D</en-crypt>', "<div> b</div>"],
    ],
    ["nothing hidden", '<div>a</div><div style="display: none">b</div><!--c-->', ["<div>a</div>"]],
    ["no empty text", " <!--a--> <div style='DISPLAY:none'>b</div>", []],
    [
      "text that looks like markup",
      "<p title='\"'>1 &lt; 2 &amp; 3</p>",
      ['<p title="&quot;">1 &lt; 2 &amp; 3</p>'],
    ],
  ])("hold %s", (_, body, contents) => {
    expect(contentsOf(body)).toEqual(contents);
  });

  it("stand below the note, and keep their ids", () => {
    // "soon" can't be read as a time, so the modification time has to fall back on the creation
    // time.
    const note = () => createNote("<div>a</div><div>a</div>", { updated: "soon" });
    const [root, ...blocks] = blocksOf(note());
    const created = new Date("2024-01-31T12:00:00Z");
    expect(root).toMatchObject({
      content: "Note",
      container: null,
      is_entry: true,
      ctime: created,
      mtime: created,
    });
    // Both blocks name the note block as their container, and are numbered from 0 in reading
    // order.
    expect(blocks.map(({ container, sequence }) => [container, sequence])).toEqual([
      [root!.source_uid, 0],
      [root!.source_uid, 1],
    ]);
    // Equal contents in the same note give the same hash, so only the occurrence keeps the two ids
    // apart.
    const [first, second] = blocks.map(({ source_uid }) => new BlockIdGenerator().parseBlockId(source_uid));
    expect(second).toEqual({ ...first, occurrence: 1 });
    // An equal note in a fresh blockifier must give the very same blocks, so ids can't rest on
    // chance or on the time of the import.
    expect(blocksOf(note())).toEqual([root, ...blocks]);
  });

  it("differ between notes of the same name and time", () => {
    // Both notes must pass through one blockifier: with a fresh one for each, equal notes get
    // equal ids.
    const blockifier = new EnexBlockifier({ outputDir: "/unused" });
    const ids = [1, 2]
      .flatMap(() => blocksOf(createNote("<div>a</div>"), blockifier))
      .map((block) => block.source_uid);
    // Two notes with a note block and a content block each make four ids.
    expect(new Set(ids).size).toBe(4);
  });

  it("tell which attachments they show", () => {
    const blockifier = new EnexBlockifier({ outputDir: "/unused" });
    // The second hash is in upper case here but in lower case among the attachments, so the lookup
    // must ignore case while `mediaHashes` keeps the spelling of the body.
    const body = `<div>a ${MEDIA}<div>b ${MEDIA.replace("ab", "CD")}</div></div>`;
    const attachments = [
      createAttachment("ab", "image/png", "A.JPG"),
      createAttachment("cd", "application/pdf"),
    ];
    const [, outer, inner] = blocksOf(createNote(body, {}, attachments), blockifier);
    // Hashes and flags of the outer block also cover the PDF in the block nested in it, but its
    // entities cover just its own picture. The PDF's entity is on the inner block.
    expect(outer!.metadata).toMatchObject({
      mediaHashes: ["ab", "CD"],
      component_entities: [{ entity_properties: { resource_uri: `res://${"ab".repeat(32)}.JPG` } }],
      propertyFlags: { hasImage: true, hasPdf: true },
    });
    expect(outer!.metadata!.component_entities).toHaveLength(1);
    expect(inner!.metadata!.component_entities).toMatchObject([{ entity_type: "Pdf" }]);
    expect(blockifier.getAttachmentReferences().map(({ referencedBy }) => referencedBy)).toEqual([
      outer!.source_uid,
      outer!.source_uid,
    ]);
  });
});

it("names a file as its own note does, though another has it too", () => {
  const blockifier = new EnexBlockifier({ outputDir: "/unused" });
  // Both notes have an attachment with the same hash but another file name.
  const files = ["A.PNG", "b.png"].map((name) => {
    const note = createNote(MEDIA, {}, [createAttachment("ab", "image/png", name)]);
    return blocksOf(note, blockifier)[1]!.metadata!.component_entities![0]!.entity_properties;
  });
  // The second file shares the resource of the first, so its address ends in ".PNG" although its
  // own name, which it keeps, ends in ".png".
  const resource_uri = `res://${"ab".repeat(32)}.PNG`;
  expect(files).toMatchObject([
    { filename: "A.PNG", resource_uri },
    { filename: "b.png", resource_uri },
  ]);
});

it("shows what a note has but its body doesn’t", () => {
  const blockifier = new EnexBlockifier({ outputDir: "/unused" });
  // The first two tasks belong to no group in the body, so they follow it, ordered by weight: "B"
  // before "C", against their order here. The third names the group "a1", whose place the body
  // marks.
  const tasks = [
    { title: "last", sortWeight: "C" },
    { title: "first", sortWeight: "B", taskStatus: "completed" },
    { title: "placed", taskGroupNoteLevelID: "a1" },
  ];
  const attachments = ["ab", "cd"].map((hash) => createAttachment(hash, "image/png", `${hash}.png`));
  // The upper-case hash still has to count as showing "ab", which leaves only "cd" for the note
  // block.
  const body = `<div style="--en-task-group:true;--en-id:a1"/>${MEDIA.replace("ab", "AB")}`;
  const [root, ...blocks] = blocksOf(createNote(body, { tasks }, attachments), blockifier);
  expect(root!.metadata).toMatchObject({
    propertyFlags: { hasImage: true },
    component_entities: [{ entity_properties: { filename: "cd.png" }, placement: "appended" }],
  });
  expect(root!.metadata!.component_entities).toHaveLength(1);
  expect(blockifier.getAttachmentReferences()[1]).toMatchObject({ referencedBy: root!.source_uid });
  // Tags become spaces and the words that remain are listed. The picture's block has no words, so
  // `match` gives null for it.
  expect(blocks.map(({ content }) => content.replace(/<[^>]+>/g, " ").match(/\w+/g))).toEqual([
    ["placed"],
    null,
    ["first", "last"],
  ]);
});

// The second id has a "$", but only before the colon, where it doesn't count as a delimiter.
it.each([
  ["a$0", "Invalid block ID format: missing ':' delimiter"],
  ["a$0:b", "Invalid block ID format: missing '$' delimiter"],
  ["a:b$c", "Invalid block ID format: occurrence is not a number"],
])("refuses the id %s", (id, message) => {
  expect(() => new BlockIdGenerator().parseBlockId(id)).toThrow(message);
});

it("finds the parts of an id whose hash holds the delimiters", () => {
  // The first colon ends the note's id and the last "$" begins the occurrence, so all between
  // them, "b$c:d", is the hash.
  const parsed = new BlockIdGenerator().parseBlockId("a:b$c:d$12");
  expect(parsed).toEqual({ noteId: "a", contentHash: "b$c:d", occurrence: 12 });
});
