/*
 * Runs the Roam plugin on small backups that are written to a temporary folder, as EDN and as
 * MessagePack. Some tests call it directly through runPlugin and look at the blocks; others import
 * through the worker into a test vault, where a later import is compared with what earlier ones
 * left. The same facts go into both formats, so the expected results are shared, too.
 */
import { cpSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { createTestVault, importInThread, runInThread } from "../../pipeline/testing/import-worker-run.ts";
import { RoamResearchPluginV2 } from "./roam-research-plugin-v2.ts";
import { ANN, block, type GraphFact, page, toEdnBackup, toMsgpackBackup } from "./testing/roam-graph.ts";

/**
 * Facts are entity, attribute and value. Page 2 has the children 4 and 5, and 6 lies below 5.
 * Entity 7 has a uid but neither title nor string, so it must not become a block: two pages and
 * three blocks remain.
 */
const GRAPH: GraphFact[] = [
  ...ANN,
  ...page(2, "February 24th, 2021", 4, 5),
  ...page(3, "Work/Plans"),
  ...block(4, 'See [[Work/Plans]] #soon, “Grüße”\n"quoted", ((block-6))', 1, [2]),
  ...block(5, "First", 0, [2], 6),
  // The direct parent isn't always the last one.
  ...block(6, "Status:: {{[[TODO]]}} ask", 0, [5, 2]),
  [4, ":block/refs", 3],
  [4, ":block/refs", 6],
  [4, ":block/heading", 2],
  [7, ":user/settings", { theme: "dark" }],
  [7, ":block/uid", "settings"],
];
const BACKUPS = {
  "backup-home-2024-01-15-12-30-45.edn": toEdnBackup(GRAPH),
  "backup-home-2024-01-15-12-30-45.msgpack": toMsgpackBackup(GRAPH),
};

it.each(Object.entries(BACKUPS))("keeps the outline of a graph: %s", async (name, content) => {
  const folder = tempFolder();
  const path = join(folder, name);
  writeFileSync(path, content);
  const { context, logs, unread } = await createPluginContext(folder);
  const { blocks, find, result } = await runPlugin(new RoamResearchPluginV2(), path, context);

  // Pages come before blocks, and blocks in the order of their numbers: block 4 with sequence 1
  // precedes block 5 with sequence 0. Block 6 must lie in block 5, although page 2 is the last of
  // its parents.
  expect(
    blocks.map(({ source_uid, container, sequence, content }) => [source_uid, container, sequence, content]),
  ).toEqual([
    ["page-2", null, 0, "February 24th, 2021"],
    ["page-3", null, 0, "Work/Plans"],
    ["block-4", "page-2", 1, 'See [[Work/Plans]] #soon, “Grüße”\n"quoted", ((block-6))'],
    ["block-5", "page-2", 0, "First"],
    ["block-6", "block-5", 0, "Status:: {{[[TODO]]}} ask"],
  ]);
  // Pages are the entries and boundaries, while the blocks below them are neither.
  expect(find("page-2")).toMatchObject({
    ctime: 1_614_229_626_805,
    is_boundary: 1,
    is_entry: 1,
    metadata: {
      shape: ["outline", "container", "page", "daily"],
      entity: { subtype: "roam-page", properties: { is_daily_note: true } },
    },
  });
  expect(find("block-4")).toMatchObject({
    mtime: 1_614_229_700_001,
    is_boundary: 0,
    is_entry: 0,
    structure_type: "tree",
    metadata: {
      entity: { type: "Note", subtype: "roam-block", properties: { forward_links: ["Work/Plans"] } },
      propertyFlags: { hasLink: true, hasImage: false },
    },
  });
  // The window shows the block as a heading of this level.
  expect(Number(find("block-4")!.metadata.original[":block/heading"])).toBe(2);
  // "home" is what remains of the file's name without "backup-", the time and the ending. The five
  // blocks include the two pages.
  expect(result.metadata).toMatchObject({ graphName: "home", blockCount: 5, pagesProcessed: 2 });
  expect(result.sourceArchive).toMatchObject({ type: "file", file: { name } });
  // Nothing may be logged or reported as unread, not even for the settings.
  expect([logs, unread]).toEqual([[], []]);
});

it.each(Object.entries(BACKUPS))("finds nothing new in a copy elsewhere: %s", async (name, content) => {
  const vault = await createTestVault();
  const path = join(vault.folder, name);
  writeFileSync(path, content);
  const first = await importInThread(vault, "roam-research", path);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 5 });

  // Content and file name stay the same and only the folder differs, so a path that found its way
  // into a block would show up as a change.
  const copy = join(vault.folder, "copy", "elsewhere", name);
  cpSync(path, copy);
  // The id leads the second import to the datastore of the first, so that there is something to
  // compare with.
  const second = await importInThread(vault, "roam-research", copy, first.datastoreGuid);
  expect(second.statistics.activity).toMatchObject({
    blocksAdded: 0,
    blocksModified: 0,
    blocksDeleted: 0,
    blocksUnchanged: 5,
  });
});

it("tells nothing of another format, and keeps what that can't bring", async () => {
  const vault = await createTestVault();
  // Adds a heading to block 5, and a block 9 that has no parents and so belongs to no page.
  const more: GraphFact[] = [[5, ":block/heading", 3], ...block(9, "Lost", 0, [])];
  // Returns the numbers of added, modified and deleted blocks, followed by the names of the parts
  // that the import reports as missing.
  const update = async (name: string, content: string | Buffer, datastoreId?: string) => {
    const path = join(vault.folder, name);
    writeFileSync(path, content);
    const { datastoreGuid, statistics } = await importInThread(vault, "roam-research", path, datastoreId);
    const { blocksAdded, blocksModified, blocksDeleted } = statistics.activity;
    const kept = statistics.missingParts?.names;
    return { datastoreGuid, told: [blocksAdded, blocksModified, blocksDeleted, kept] };
  };
  const { datastoreGuid } = await update("home.msgpack", toMsgpackBackup([...GRAPH, ...more]));
  // The facts are the same, but the EDN import doesn't bring the orphaned block 9. It must be
  // named as a missing part and not be counted as deleted.
  const edn = await update("home.edn", toEdnBackup([...GRAPH, ...more]), datastoreGuid);
  expect(edn.told).toEqual([0, 0, 0, ["Orphaned Blocks"]]);
  // Without the heading.
  const changed = await update("home.edn", toEdnBackup(GRAPH), datastoreGuid);
  // Block 5 has lost its heading, which is the one change; block 9 is still kept.
  expect(changed.told).toEqual([0, 1, 0, ["Orphaned Blocks"]]);
  // The graph is that of the last import, so going back to the first format may not count as a
  // change.
  const back = await update("home.msgpack", toMsgpackBackup(GRAPH), datastoreGuid);
  expect(back.told).toEqual([0, 0, 0, ["Orphaned Blocks"]]);
});

it("takes out what was deleted in the graph that a schedule reads, and nothing from elsewhere", async () => {
  const vault = await createTestVault();
  let datastoreId: string | undefined;
  // Imports a graph with one page for each title and one block below it, then returns the titles
  // of the pages now in the vault, joined in alphabetical order.
  const read = async (name: string, titles: readonly string[], metadata?: ImportInput["metadata"]) => {
    const path = join(vault.folder, name);
    const graph = titles.flatMap((title) => {
      // The id comes from the letter, so a page is the same one in every file: "A" is page 65 with
      // block 1065.
      const id = title.charCodeAt(0);
      return [...page(id, title, 1000 + id), ...block(1000 + id, `About ${title}`, 0, [id])];
    });
    writeFileSync(path, toEdnBackup([...ANN, ...graph]));
    const source = { type: "file", path, name, size: 1 } as const;
    // The first call has no id yet; later ones go into the datastore that it made.
    const input = { datasourceName: "roam-research", source, ...(datastoreId && { datastoreId }) };
    const { result } = await runInThread(
      vault,
      { ...input, ...(metadata && { metadata }) },
      ({ type }, port) => {
        // The worker asks over its port before it commits, and is told to go on.
        if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
      },
    );
    if (!result.data.success) throw new Error(result.data.error.message);
    datastoreId = result.data.datastoreGuid;
    // Only pages are entries, so blocks such as "About A" don't get into the result.
    const sql = "SELECT group_concat(content, '' ORDER BY content) AS titles FROM block WHERE is_entry";
    return vault.client.db.get<{ titles: string }>(sql)!.titles;
  };
  const schedule = { scheduleTaskId: "nightly" };
  expect(await read("export.edn", ["A", "B", "C", "D"])).toBe("ABCD");
  // D is missing from this backup, but came from another file, so it stays.
  expect(await read("backup-home-2024-01-15-12-30-45.edn", ["A", "B", "C"], schedule)).toBe("ABCD");
  expect(await read("backup-work-2024-01-15-12-30-45.edn", ["X", "Y"])).toBe("ABCDXY");
  // C was in the last backup of "home" that the schedule read and is gone now, so it is taken out.
  // D, X and Y came from elsewhere and stay.
  expect(await read("backup-home-2024-01-16-12-30-45.edn", ["A", "B"], schedule)).toBe("ABDXY");
  // Without a schedule, an import adds E and takes nothing out, though B and D are missing from
  // it.
  expect(await read("export.edn", ["A", "E"])).toBe("ABDEXY");
  // Y stays, since the earlier backup of "work" was not read by a schedule.
  expect(await read("backup-work-2024-01-17-12-30-45.edn", ["X"], schedule)).toBe("ABDEXY");
});

it.each([
  ["large.edn", toEdnBackup],
  ["large.msgpack", toMsgpackBackup],
])("stops between blocks when it is cancelled: %s", async (name, toBackup) => {
  const folder = tempFolder();
  // The ids run from 3 to 2502, behind page 2. There must be more blocks than one batch takes, or
  // a single write would prove nothing.
  const children = Array.from({ length: 2500 }, (_, index) => index + 3);
  const graph = [...page(2, "Home", ...children), ...children.flatMap((id) => block(id, "Text", id, [2]))];
  writeFileSync(join(folder, name), toBackup(graph));
  const { context } = await createPluginContext(folder);
  // The cancellation waits for a turn of the event loop. An import that merely awaited settled
  // promises between its batches would not let it in and would write on to the end.
  const write = vi.spyOn(context.tempDb, "insertNewStateBlocksBatch").mockImplementation(async () => {
    // As a message of the user's arrives.
    setImmediate(() => context.cancellationToken.cancel());
  });
  await expect(runPlugin(new RoamResearchPluginV2(), join(folder, name), context)).rejects.toThrow(/cancel/i);
  // One batch was written before the cancellation, and no second one may follow.
  expect(write).toHaveBeenCalledOnce();
});

// Two files lose their last 40 characters or bytes; the others can be read but are no backups of
// Roam. The byte 0x80 is an empty map in MessagePack, so decoding works and the missing db is what
// gets reported. Messages with "Please choose" also show that the advice follows the cause.
it.each([
  ["cut.edn", toEdnBackup(GRAPH).slice(0, -40), "Failed to convert EDN file: "],
  [
    "other.edn",
    "{:a 1}",
    "Failed to convert EDN file: Roam EDN export does not contain :datoms. Please choose",
  ],
  ["notes.json", "[]", "Failed to convert EDN file: Input path must end in .edn: notes.json. Please choose"],
  ["cut.msgpack", toMsgpackBackup(GRAPH).subarray(0, -40), "Failed to process MsgPack file: "],
  [
    "other.msgpack",
    Buffer.from([0x80]),
    "Failed to process MsgPack file: Failed to process msgpack file: Failed to decode msgpack: Invalid msgpack structure: missing db object. Please choose",
  ],
])("says that a file is damaged or another one: %s", async (name, content, message) => {
  const folder = tempFolder();
  writeFileSync(join(folder, name), content);
  const { context } = await createPluginContext(folder);
  const run = runPlugin(new RoamResearchPluginV2(), join(folder, name), context);
  // The name tells that the file is to blame: for a failed call to the system,
  // explainUnusableBackup would give a plain Error with a code.
  await expect(run).rejects.toMatchObject({
    name: "UnusableExportError",
    message: expect.stringContaining(message),
  });
});
