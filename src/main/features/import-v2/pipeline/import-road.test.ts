import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { parseCsvSync } from "../shared/csv.ts";
import { expectSoundHistory } from "./testing/expect-sound-history.ts";
import { contentsOf, NotesVault } from "./testing/notes-import.ts";

const OLD = [
  { id: "a", content: "Alpha", children: [{ id: "a1", content: "Alpha one" }] },
  { id: "b", content: "Beta" },
];
// A page went, a block changed, and another one is new below a page that stays as it is.
const NEW = [
  {
    id: "a",
    content: "Alpha",
    children: [
      { id: "a1", content: "Alpha two" },
      { id: "a2", content: "More" },
    ],
  },
];

let vault: NotesVault;

beforeEach(async () => {
  vault = new NotesVault(tempFolder());
  await vault.create();
  onTestFinished(() => vault.client.close());
  vault.writeSource(OLD, ["sun", "moon"]);
});

function datastoreFile(datastoreGuid: string, path: string): string {
  return join(vault.folder, "datastores", datastoreGuid, path);
}

it("imports a source, then nothing while it stays the same, then only what has changed", async () => {
  const first = await vault.import();
  expect(first).toMatchObject({
    eventSequence: 1,
    artifactsReady: ["event-package", "evaluation-report", "resources", "source-archive"],
    statistics: { activity: { blocksAdded: 3 }, resources: { total: 2, copied: 2 } },
  });
  const datastoreId = first.datastoreGuid!;
  await expectSoundHistory(vault, datastoreId, [contentsOf(OLD)], ["sun", "moon"]);

  const second = await vault.import({ datastoreId });
  expect(second).toMatchObject({ eventSequence: null, statistics: { activity: { blocksUnchanged: 3 } } });
  expect(second).not.toHaveProperty("eventPackagePath");

  vault.writeSource(NEW, ["sun", "star"]);
  const { warnings } = await vault.import({ datastoreId });
  expect(warnings).toBeUndefined();
  await expectSoundHistory(vault, datastoreId, [contentsOf(OLD), contentsOf(NEW)], ["sun", "moon", "star"]);
  const diff = readFileSync(datastoreFile(datastoreId, "events/2/blocks_diff.csv"), "utf8");
  expect(parseCsvSync(diff.replace(/^#.*\n/, "")).map((row) => [row.sourceUid, row.diff_type])).toEqual([
    ["a1", "modified"],
    ["a2", "added"],
    ["b", "deleted"],
  ]);
  const { db } = vault.client;
  expect(
    db.all(
      "SELECT child.source_uid FROM block AS child JOIN block AS page ON page._id = child.container WHERE page.source_uid = 'a'",
    ),
  ).toEqual([{ source_uid: "a1" }, { source_uid: "a2" }]);
  const counts =
    "added_blocks, changed_blocks, deleted_blocks, deleted_root_blocks, word_count, event_sequence";
  expect(db.all(`SELECT ${counts}, no_package FROM event_update ORDER BY event_id`)).toEqual([
    {
      ...{ added_blocks: 0, changed_blocks: 0, deleted_blocks: 0, deleted_root_blocks: 0 },
      ...{ word_count: 4, event_sequence: null, no_package: 1 },
    },
    {
      ...{ added_blocks: 1, changed_blocks: 1, deleted_blocks: 1, deleted_root_blocks: 1 },
      ...{ word_count: 4, event_sequence: 2, no_package: 0 },
    },
  ]);
});

it("completes the archive of an unchanged source when the user imports by hand", async () => {
  const datastoreId = (await vault.import()).datastoreGuid!;
  rmSync(datastoreFile(datastoreId, "events/1/data/notes.json"));
  expect(await vault.import({ datastoreId, importType: "auto" })).toMatchObject({ eventSequence: null });
  expect(await vault.import({ datastoreId, importType: "manual" })).toMatchObject({ eventSequence: 2 });
  expect(readFileSync(datastoreFile(datastoreId, "events/2/data/notes.json"), "utf8")).toContain("Alpha");
  expect(await vault.import({ datastoreId, importType: "manual" })).toMatchObject({ eventSequence: null });
});

it("makes up for a package that an earlier import could not write, though its blocks are there", async () => {
  const datastoreId = (await vault.import()).datastoreGuid!;
  vault.writeSource(NEW, ["sun", "star"]);
  const stagingDir = join(vault.folder, ".import-staging");
  rmSync(stagingDir, { recursive: true });
  writeFileSync(stagingDir, "In the way");
  await expect(vault.import({ datastoreId }, "unlucky")).rejects.toThrow("ENOTDIR");
  expect(vault.contents()).toEqual(contentsOf(NEW));

  rmSync(stagingDir);
  // As if the user had cancelled the import, which ends its thread.
  const lock = { pid: process.pid, importId: "unlucky", acquiredAt: new Date().toISOString() };
  writeFileSync(datastoreFile(datastoreId, ".import-writer.lock"), JSON.stringify(lock));
  await vault.import({ datastoreId });
  await expectSoundHistory(vault, datastoreId, [contentsOf(OLD), contentsOf(NEW)], ["sun", "moon", "star"]);
  const counts = "added_blocks, changed_blocks, deleted_blocks, deleted_root_blocks";
  expect(vault.client.db.all(`SELECT ${counts} FROM event_update`)).toEqual([
    { added_blocks: 1, changed_blocks: 1, deleted_blocks: 1, deleted_root_blocks: 1 },
  ]);
});

it("goes on from the newest package when the blocks of an interrupted import were cleared", async () => {
  const { client } = vault;
  const execute = client.execute.bind(client);
  const failure = vi.spyOn(client, "execute").mockImplementation(async (sql, args) => {
    // The package is committed, and now its event is to be recorded.
    if (sql === "BEGIN IMMEDIATE") throw new Error("The disk is full");
    return execute(sql, args);
  });
  const datastoreId = "first";
  await expect(vault.import({}, datastoreId)).rejects.toThrow("The disk is full");
  failure.mockRestore();
  client.db.run("DELETE FROM block");

  await vault.import({ datastoreId });
  await expectSoundHistory(vault, datastoreId, [contentsOf(OLD), contentsOf(OLD)], ["sun", "moon"]);
});
