/*
 * Runs the stage on small temporary vaults and reads back what it has copied into the working
 * database. The first two tests share `select`, which adds the same blocks each time and turns the
 * copied trees into one string, so that a case states roots, contents and order at once. The last
 * two fill their own vaults, with nested folders and with a container whose id is higher than that
 * of its content.
 */
import { expect, it } from "vitest";
import type { ExportSelection } from "../../../../../shared/exports/export-selection.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { openExport } from "../testing/open-export.ts";
import { SourceSelectionStage } from "./source-selection-stage.ts";

/**
 * No block gets this id, while the next one belongs to a block of another datastore.
 */
const MISSING = 404;
const FOREIGN = 99;

/** Two notes, 10 with the paragraphs 11 and 12, of which 12 contains 13, and 20 with 21. */
async function select(selection?: ExportSelection) {
  const { context, vault, datasource, progress, addBlock } = await openExport(selection && { selection });
  // Sequence and date both put 20 before 10, so a result that begins with 10 shows the order of
  // the picks and not that of the vault.
  addBlock(10, { sequence: 5, is_entry: 1, ctime: 200 });
  addBlock(20, { sequence: 1, is_entry: 1, ctime: 100 });
  // A `ctime` of 0 counts as no date: sorted by creation, 11 comes after 20 with its 100.
  for (const [id, container] of [
    [11, 10],
    [12, 10],
    [13, 12],
    [21, 20],
  ])
    addBlock(id!, { container, sequence: id, ctime: 0 });
  const datastore = addRow(vault, "datastore", { guid: "other", datasource });
  // It lies in 20 but belongs elsewhere, so "20 21" also shows that contents come from the
  // exported datastore alone.
  addBlock(FOREIGN, { datastore, container: 20 });
  await new SourceSelectionStage().execute(context);
  const trees = await Promise.all(
    (await context.tempDb.getRootBlockIds()).map((id) => context.tempDb.loadTree(id)),
  );
  const found = trees.map((tree) => tree.map(({ _id }) => _id).join(" ")).join(", ");
  return { found, metadata: context.require("sourceSelection"), warnings: context.warnings, progress };
}

const only = { hierarchy: { mode: "none" } } as const;

// A picked block goes below its container if that is copied too, and is a root otherwise. The
// picks 11, 10, 20 turned round are 20, 10, 11, and as 11 lies in 10 they give "20, 10 11". But 13
// stands beside 10, since 12 between them stays behind.
it.each<[string, ExportSelection | undefined, string]>([
  ["the whole datastore", undefined, "20 21, 10 11 12 13"],
  [
    "picked notes with their contents, as they were picked",
    { type: "block-ids", blockIds: [10, 20, 10] },
    "10 11 12 13, 20 21",
  ],
  [
    "search results",
    { type: "search-results", results: [{ blockId: 13 }, { blockId: 11 }], ...only },
    "13, 11",
  ],
  [
    "the last first",
    { type: "block-ids", blockIds: [11, 10, 20], order: { by: "input", direction: "desc" }, ...only },
    "20, 10 11",
  ],
  [
    "the oldest first",
    { type: "block-ids", blockIds: [10, 20], order: { by: "created-at" }, ...only },
    "20, 10",
  ],
  [
    "what has no date last",
    { type: "block-ids", blockIds: [11, 20], order: { by: "created-at" }, ...only },
    "20, 11",
  ],
  ["blocks whose container stays behind", { type: "block-ids", blockIds: [10, 13], ...only }, "10, 13"],
  ["one level", { type: "block-ids", blockIds: [10], hierarchy: { mode: "children" } }, "10 11 12"],
  [
    "the contents of entries alone",
    { type: "block-ids", blockIds: [12, 20], hierarchy: { mode: "entry-descendants" } },
    "12, 20 21",
  ],
  [
    "the nearest container",
    { type: "block-ids", blockIds: [13, 21], hierarchy: { mode: "ancestors", maxDepth: 1 } },
    "20 21, 12 13",
  ],
  ["nothing", { type: "block-ids", blockIds: [] }, ""],
])("exports %s", async (_, selection, expected) => {
  expect((await select(selection)).found).toBe(expected);
});

it("tells of what it skips, or fails", async () => {
  // It sets neither `onMissing` nor `onCrossDatastoreBlock`, so that the same picks show below
  // that failing is the default.
  const selection = { type: "block-ids", blockIds: [MISSING, FOREIGN, 11], ...only } as const;
  const skipping = { ...selection, onMissing: "skip", onCrossDatastoreBlock: "skip" } as const;
  const { found, warnings, metadata, progress } = await select(skipping);
  expect(found).toBe("11");
  expect(warnings.map(({ code }) => code)).toEqual([
    "SELECTED_BLOCK_MISSING",
    "SELECTED_BLOCK_CROSS_DATASTORE",
  ]);
  expect(metadata).toMatchObject({ totalBlocks: 1, rootCount: 1, maxTreeDepth: 0, sourceFormat: "markdown" });
  expect(progress).toEqual(["30 Loaded 1/3 selected blocks", "35 Source selection complete"]);
  await expect(select({ ...skipping, onMissing: "error" })).rejects.toThrow("Selected block not found: 404");
  await expect(select(selection)).rejects.toThrow("not found");
  await expect(select({ type: "search-results" })).rejects.toThrow("requires concrete results");
});

// For markdown the folders 1 and 2 disappear and the notes 3 and 5 become roots, 3 still with its
// content 4. For csv the folders stay as blocks of a single tree, and the note gets no path.
it.each([
  ["markdown", "3 4, 5", "Travel/Italy"],
  ["csv", "1 2 3 4 5", undefined],
])(
  "takes Apple notes out of their folders, which they then name: %s",
  async (targetFormat, expected, folder) => {
    const { context, vault, addBlock } = await openExport({ targetFormat });
    // The stage reads its source format from this name, so it has to be set before `execute`.
    vault.run("UPDATE datasource SET name = 'apple-notes'");
    const isFolder = {
      metadata: JSON.stringify({ entity: { subtype: "apple-notes-folder", properties: {} } }),
    };
    const isNote = { metadata: JSON.stringify({ entity: { subtype: "apple-notes-note", properties: {} } }) };
    addBlock(1, { content: "Travel", ...isFolder });
    addBlock(2, { container: 1, content: "Italy", ...isFolder });
    addBlock(3, { container: 2, content: "Rome", ...isNote });
    addBlock(4, { container: 3 });
    addBlock(5, { container: 1, sequence: 1, ...isNote });
    await new SourceSelectionStage().execute(context);
    const { tempDb } = context;
    const trees = await Promise.all((await tempDb.getRootBlockIds()).map((id) => tempDb.loadTree(id)));
    expect(trees.map((tree) => tree.map(({ _id }) => _id).join(" ")).join(", ")).toBe(expected);
    const { metadata } = tempDb.getSourceBlock(3)!;
    expect(JSON.parse(metadata!).entity.properties.folder).toBe(folder);
  },
);

it("exports a datastore whose blocks were moved into newer folders", async () => {
  const { context, addBlock } = await openExport();
  addBlock(1);
  addBlock(2);
  // Moved only now, because 2 doesn't exist yet when 1 is added.
  context.vaultDb.db.run("UPDATE block SET container = 2 WHERE _id = 1");
  await new SourceSelectionStage().execute(context);
  expect(context.require("sourceSelection")).toMatchObject({ totalBlocks: 2, rootCount: 1, maxTreeDepth: 1 });
});
