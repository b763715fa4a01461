/*
 * Runs `resolveSelection` against a temporary vault that is filled anew before each test. The
 * first tests compare source ids with their status, for each type of selector and for readers who
 * see less. The later ones ask for texts as well, and check speakers, dates, cut quotations and
 * files read from disk. Block ids are given out in the order of adding, so expectations such as
 * `block:4` depend on the order of the calls in the setup.
 */
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { buildBlockForEntry } from "../../../features/import-v2/plugins/filesystem/nodes/build-block-for-entry.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { READS_EVERYTHING, type ReadingScope } from "../../reading-scope/reading-scope.ts";
import { resolveSelection } from "./resolve-selection.ts";

/**
 * These are the ids that the two datastores get by being added in this order.
 */
const NOTES = 1;
const MAILS = 2;

let vault: QueryConnection;

/** Notes with a tree of blocks, 1 > (3, 2 > 4), and a mail that has the source id of a note. */
beforeEach(() => {
  // A fresh vault starts its ids at 1, which the trees and the expected lists count on.
  vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  for (const name of ["Notes", "Mails"]) addRow(vault, "datastore", { name, datasource });
  addBlock("a", { container: null });
  addBlock("b", { container: 1, sequence: 2 });
  // Its sequence is lower than that of `b`, so block 3 comes before block 2 among the children of
  // block 1.
  addBlock("c", { container: 1, sequence: 1 });
  addBlock("d", { container: 2 });
  addBlock("a", { container: null, datastore: MAILS });
});

function addBlock(uid: string, values: object): number {
  // The values come last, so that a test can put a block into another datastore or give it
  // content.
  return addRow(vault, "block", { source_uid: uid, datastore: NOTES, root_id: null, ...values });
}

/**
 * Each character of `uids` is the source uid of one item: `dax` makes three items, at the
 * positions 0, 1 and 2.
 */
function addCollection(guid: string, uids: string): void {
  const collection = addRow(vault, "vault_collection", { guid });
  for (const [position, uid] of [...uids].entries()) {
    const item = { collection_id: collection, block_source_uid: uid, position, state: "live" };
    addRow(vault, "vault_collection_item", item);
  }
}

function resolve(selectors: readonly SourceSelector[], reader: ReadingScope = READS_EVERYTHING) {
  // The inventory comes encoded, and is decoded here so that tests can compare its items.
  const { inventoryJson, ...found } = resolveSelection(vault, { vaultId: "vault-1a", selectors, reader });
  const sourceInventory: SourceInventoryItem[] = JSON.parse(inventoryJson);
  return { ...found, sourceInventory };
}

const list = (...picked: Parameters<typeof resolve>) =>
  resolve(...picked).sourceInventory.map(({ sourceId, status }) => `${sourceId} ${status}`);

// Each row holds the name of the case, one selector and the expected sources. The order is part of
// what is checked: the ids 4 and 1 come back as 1 and 4, and what is missing stands behind what
// was found by the same kind of id. The uid `a` finds two blocks, as both datastores have one.
it.each<[string, SourceSelector, string[]]>([
  [
    "blocks alone, once each",
    { type: "block-roots", blockIds: [4, 1, 77, 1, 77] },
    ["block:1 included", "block:4 included", "missing:block:77 missing"],
  ],
  [
    "blocks with what they contain",
    { type: "block-roots", blockIds: [1], expansion: { mode: "children" } },
    ["block:1 included", "block:3 included", "block:2 included"],
  ],
  [
    "blocks with all below them",
    { type: "block-roots", blockIds: [1], expansion: { mode: "descendants" } },
    ["block:1 included", "block:3 included", "block:2 included", "block:4 included"],
  ],
  [
    "no more levels than were asked for",
    { type: "block-roots", blockIds: [1], expansion: { mode: "descendants", maxDepth: 0 } },
    ["block:1 included"],
  ],
  [
    "all blocks of a source id",
    { type: "source-uid-roots", sourceUids: ["a", "z"] },
    ["block:1 included", "block:5 included", "missing:sourceUid:z missing"],
  ],
  [
    "results by either id",
    {
      type: "resolved-results",
      source: "search",
      results: [{ sourceUid: "d" }, { blockId: 2 }, {}, { blockId: 9 }],
    },
    ["block:2 included", "missing:result:block:9 missing", "block:4 included"],
  ],
  ["a datastore", { type: "datastore", datastoreId: String(MAILS) }, ["block:5 included"]],
  ["no datastore without a number", { type: "datastore", datastoreId: "abc" }, ["datastore:abc disabled"]],
  [
    "parts of a datastore",
    {
      type: "datastore",
      datastoreId: "1",
      roots: [{ blockId: 2 }, { blockId: 9 }],
      expansion: { mode: "children" },
    },
    ["block:2 included", "block:4 included", "missing:datastore:1:block:9 missing"],
  ],
  ["no adapters", { type: "adapter", adapterId: "x" }, ["adapter:x disabled"]],
  [
    "no unknown collection",
    { type: "collection", collectionGuid: "x", includeTombstones: true },
    ["collection:x missing"],
  ],
])("finds %s", (_, selector, sources) => {
  expect(list([selector])).toEqual(sources);
});

it("takes a source once, however often it was picked, and denies what the reader may not see", () => {
  // `d` is block 4, `a` is found in both datastores, and `x` belongs to no block.
  addCollection("reading", "dax");
  const selectors: SourceSelector[] = [
    { type: "block-roots", blockIds: [5, 4] },
    { type: "collection", collectionGuid: "reading", includeTombstones: true },
  ];
  const { sourceInventory, sourceAccounting, incompleteCollections } = resolve(selectors);
  expect(sourceInventory.find(({ blockId }) => blockId === 4)).toMatchObject({ selectorIndexes: [0, 1] });
  // Two picked blocks and three items make 5 selected. Block 4 is among both, which leaves 4: the
  // blocks 4, 5 and 1 as included, and `x` as tombstoned.
  expect(sourceAccounting).toEqual({
    selected: 5,
    deduped: 4,
    included: 3,
    denied: 0,
    missing: 0,
    disabled: 0,
    tombstoned: 1,
  });
  // The item `x` was stored as live, so its loss comes to light only while the collection is
  // resolved.
  expect(incompleteCollections).toMatchObject([{ tombstones: [{ blockSourceUid: "x" }] }]);

  // This reader sees the mails alone. Block 4 is denied when picked by its id, and `d` is denied
  // once more as an item of the collection. For `a` there is no further line, as the mail with
  // that uid, block 5, has been picked already.
  expect(list(selectors, { isForAi: false, datastoreIds: [MAILS] })).toEqual([
    "block:4 denied",
    "block:5 included",
    "collection:reading:sourceUid:x tombstoned",
    "collection:reading:sourceUid:d denied",
  ]);
});

it("tells when a datastore has more than is taken", () => {
  // The setup has put one block into this datastore. With 10,000 more it holds 10,001, one above
  // the limit.
  vault.run(
    `WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 10000)
    INSERT INTO block (source_uid, content, sequence, datastore, id_path, ctime, mtime, annotations_text,
      annotations_blocks, annotations_marks)
    SELECT 'n' || n, '', n, ${MAILS}, '[]', 1, 1, '[]', '[]', '[]' FROM number`,
  );
  const { sourceAccounting, warnings } = resolve([{ type: "datastore", datastoreId: String(MAILS) }]);
  expect(sourceAccounting.included).toBe(10_000);
  expect(warnings).toMatchObject([
    { message: "Only the first 10000 of 10001 blocks of the datastore were taken." },
  ]);
});

it("tells whose words the texts are, and when an appointment is", () => {
  const entity = (type: string, properties: object) => ({ type, properties });
  const add = (content: string, container: number | null, metadata: object) =>
    addBlock(content, {
      content,
      container,
      metadata: JSON.stringify(metadata),
      is_entry: Number(container === null),
      ctime: 0,
    });
  // A turn of a chat. It isn't picked itself, but serves to tell who says the passage in it.
  const message = add("Hi", null, {
    entity: { type: "Turn", subtype: "user" },
    shape: ["chat", "turn", "message", "user"],
  });
  // Has no metadata of its own, so that "User" can come only from the message around it.
  const said = add("Hi Ann", message, {});
  const mail = add("Ferries", null, { entity: entity("Email", { from: "bo@example.org" }) });
  // Lies two levels below the mail, with an empty block between them, and still has to get the
  // mail's sender.
  const line = add("At six", add("", mail, {}), {});
  // Built from local time, where month 4 is May, so that 08:00 is expected whatever the time zone
  // of the computer.
  const start = new Date(2024, 4, 2, 8).toISOString();
  const meeting = add("Dentist", null, { entity: entity("Event", { startDate: start, location: "Room 5" }) });
  const { projectionSources } = resolveSelection(vault, {
    vaultId: "vault-1a",
    selectors: [{ type: "block-roots", blockIds: [said, mail, line, meeting] }],
    reader: READS_EVERYTHING,
    texts: { maxSources: 9, maxCharsPerSource: 500 },
  });
  // The mail itself begins with its sender, while the line below it has the sender as author and
  // nothing added to its content.
  expect(projectionSources.map(({ author, date, content }) => [author, date, content])).toEqual([
    ["User", undefined, "Hi Ann"],
    ["bo@example.org", undefined, expect.stringMatching(/^From: bo@example\.org\nSubject: Ferries/)],
    ["bo@example.org", undefined, "At six"],
    [
      undefined,
      "2024-05-02 08:00",
      expect.stringMatching(/^Dentist\nWhen: Thu, 2 May 2024 at 08:00.*\nWhere: Room 5$/),
    ],
  ]);
});

it("tells of each passage who says it, also where it stands far from its message", () => {
  const add = (content: string, container: number | null, metadata = {}) =>
    addBlock(content, {
      content,
      container,
      metadata: JSON.stringify(metadata),
      is_entry: Number(container === null),
      ctime: 0,
    });
  const say = (role: string, text: string, chat: number) =>
    add(text, chat, { entity: { type: "Turn", subtype: role }, shape: ["chat", "turn", "message", role] });
  const rent = add("Rent", null);
  const question = say("user", "How much?", rent);
  say("assistant", "850 euros", rent);
  // Belongs to the question but is added after the answer. Whoever went by the text before it
  // would take it for the assistant's words.
  add("And the garage?", question);
  // A second chat, whose title must not take over a speaker from the first one.
  const ferry = add("Ferry", null);
  say("user", "When?", ferry);
  // The ids run without a gap from the first title to the question below the second: with 6 for
  // `rent` and 10 for `ferry`, six ids from 6 to 11.
  const { projectionSources } = resolveSelection(vault, {
    vaultId: "vault-1a",
    selectors: [
      { type: "block-roots", blockIds: Array.from({ length: ferry - rent + 2 }, (_, at) => rent + at) },
    ],
    reader: READS_EVERYTHING,
    texts: { maxSources: 9, maxCharsPerSource: 500 },
  });
  expect(projectionSources.map(({ author, content }) => [author, content])).toEqual([
    [undefined, "Rent"],
    ["User", "How much?"],
    ["Assistant", "850 euros"],
    ["User", "And the garage?"],
    [undefined, "Ferry"],
    ["User", "When?"],
  ]);
});

it("goes on behind a quotation that is cut", () => {
  const add = (content: string, container: number | null, metadata = {}) =>
    addBlock(content, { content, container, metadata: JSON.stringify(metadata) });
  // The parts have 159 and 74 characters, and 235 with the blank line between them. At a limit of
  // 200 the quotation thus holds the first part whole, but breaks off within the second.
  const parts = ["rye ".repeat(40).trim(), "oats ".repeat(15).trim()];
  const quote = add(parts.join("\n\n"), null, { blockType: "blockquote" });
  const blockIds = [quote, ...parts.map((part) => add(part, quote))];
  const { projectionSources } = resolveSelection(vault, {
    vaultId: "vault-1a",
    selectors: [{ type: "block-roots", blockIds }],
    reader: READS_EVERYTHING,
    texts: { maxSources: 9, maxCharsPerSource: 200 },
  });
  const [, repeated, last] = projectionSources.map(({ content }) => content);
  // The first part has been told by the quotation and comes out empty. The second was cut there,
  // so it is given in full.
  expect([repeated, last]).toEqual(["", parts[1]]);
});

it("reads text files that an import has left in their place, and tells which it can't read", () => {
  const folder = tempFolder();
  // More than a million characters, of which six are left to show behind the name.
  const log = `Started ✓\n${"All is well\n".repeat(100_000)}`;
  writeFiles(folder, { "sum.py": "def f():\n  return 1", "sea.png": "pixels", "long.log": log });
  // The blocks below belong to this datastore, so it has to point to the folder with the files.
  vault.run("UPDATE datastore SET source_uri = ? WHERE _id = ?", folder, MAILS);
  // `lost.log` gets a block like the others but was never written, which makes reading it fail.
  const blockIds = ["sum.py", "sea.png", "long.log", "lost.log"].map((relativePath) => {
    const stat = { size: 1, mtime: null, ctime: null };
    const place = { absolutePath: join(folder, relativePath), relativePath, depth: 1 };
    const { content, metadata } = buildBlockForEntry({ ...place, kind: "file", stat }, new Map());
    return addBlock(relativePath, { content, metadata: JSON.stringify(metadata), datastore: MAILS });
  });
  const { projectionSources, warnings } = resolveSelection(vault, {
    vaultId: "vault-1a",
    selectors: [{ type: "block-roots", blockIds }],
    reader: READS_EVERYTHING,
    texts: { maxSources: 10, maxCharsPerSource: 15 },
  });
  // At a limit of 15, up to 16 characters come back, name and blank line included. The picture is
  // no text file, so its name is all there is, without a warning.
  expect(projectionSources.map(({ content }) => content)).toEqual([
    "sum.py\n\ndef f():",
    "sea.png",
    "long.log\n\nStarte",
    "lost.log",
  ]);
  // The lost file keeps its name as text, and the warning names its block.
  expect(warnings).toMatchObject([{ code: "file-not-read", sourceId: `block:${blockIds[3]}` }]);
});
