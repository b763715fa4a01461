/*
 * Runs whole imports of a small notes source into a temporary vault and checks what they leave in
 * the database and in the numbered packages under `datastores/<guid>/events`. Most tests import
 * once, then change the source, the vault or the packages, and import again with the same
 * `datastoreId`. An `eventSequence` of null means that the import wrote no package, and a number
 * names the package written. `expectSoundHistory` takes the contents expected after each package,
 * oldest first, and the attachments.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { BlockWriter } from "../blocks/block-writer.ts";
import { writeDataArchivePrunedMarker } from "../packages/data-archive-marker.ts";
import { EventPackageManager } from "../packages/event-package-manager.ts";
import { reclaimDataArchive } from "../packages/reclaim-data-archive.ts";
import { hashNameOf } from "../packages/testing/datastore-folder.ts";
import { parseCsvSync } from "../shared/csv.ts";
import { expectSoundHistory } from "./testing/expect-sound-history.ts";
import { contentsOf, NotesVault } from "./testing/notes-import.ts";
import { readPackageHistory } from "./testing/package-history.ts";

/**
 * Three blocks, two of them roots, which is why the first import counts 3 added. Against `NEW`
 * this gives one block of each kind of change: `a1` modified, `a2` added and `b` deleted.
 */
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

// Each test gets a vault and folder of its own, so packages are numbered from 1 again. The client
// is closed even when the test fails.
beforeEach(async () => {
  vault = new NotesVault(tempFolder());
  await vault.open();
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

  // Without the `datastoreId` there would be nothing to tie this import to the datastore of the
  // first one.
  const second = await vault.import({ datastoreId });
  expect(second).toMatchObject({ eventSequence: null, statistics: { activity: { blocksUnchanged: 3 } } });
  expect(second).not.toHaveProperty("eventPackagePath");

  vault.writeSource(NEW, ["sun", "star"]);
  const { warnings } = await vault.import({ datastoreId });
  expect(warnings).toBeUndefined();
  await expectSoundHistory(vault, datastoreId, [contentsOf(OLD), contentsOf(NEW)], ["sun", "moon", "star"]);
  // This is the third import but package 2, since the unchanged import used up no number.
  const diff = readFileSync(datastoreFile(datastoreId, "events/2/blocks_diff.csv"), "utf8");
  // The file opens with a comment line, which must go so that the parser finds the column names in
  // the first row.
  expect(parseCsvSync(diff.replace(/^#.*\n/, "")).map((row) => [row.sourceUid, row.diff_type])).toEqual([
    ["a1", "modified"],
    ["a2", "added"],
    ["b", "deleted"],
  ]);
  const { db } = vault.client;
  // Page `a` is not in the diff itself, so this shows that the new block `a2` still found its
  // place below it.
  expect(
    db.all(
      "SELECT child.source_uid FROM block AS child JOIN block AS page ON page._id = child.container WHERE page.source_uid = 'a'",
    ),
  ).toEqual([{ source_uid: "a1" }, { source_uid: "a2" }]);
  const counts =
    "added_blocks, changed_blocks, deleted_blocks, deleted_root_blocks, word_count, event_sequence";
  // Three imports give two rows, as the one that created the datastore is not recorded as an
  // update. The word count covers the whole datastore: `Alpha`, `Alpha two` and `More` make 4,
  // just as the old blocks did. Block `b` was a root and counts under both kinds of deletion.
  expect(db.all(`SELECT ${counts}, no_package FROM event_update ORDER BY event_id`)).toEqual([
    {
      added_blocks: 0,
      changed_blocks: 0,
      deleted_blocks: 0,
      deleted_root_blocks: 0,
      word_count: 4,
      event_sequence: null,
      no_package: 1,
    },
    {
      added_blocks: 1,
      changed_blocks: 1,
      deleted_blocks: 1,
      deleted_root_blocks: 1,
      word_count: 4,
      event_sequence: 2,
      no_package: 0,
    },
  ]);
});

it("keeps a tree together whose top is missing in the source, even when children come first", async () => {
  // `answer` comes before its container, and the container of `question` does not exist, so
  // `question` has to become the top of the path.
  const pages = [
    { id: "answer", content: "Answer", container: "question", sequence: 0 },
    { id: "question", content: "Question", container: "missing", sequence: 1 },
  ];
  vault.writeSource(pages);
  const datastoreId = (await vault.import()).datastoreGuid!;
  const path = vault.client.db.get("SELECT id_path FROM block WHERE source_uid = 'answer'");
  expect(path).toEqual({ id_path: '["question"]' });
  // The repaired tree must compare as unchanged, or each further import would write another
  // package.
  expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
});

describe("an import of an unchanged source", () => {
  const sun = hashNameOf("sun", ".png");

  it.each([
    ["an attachment", `events/1/resources/${sun}`, `events/2/resources/${sun}`],
    ["all attachments", "events/1/resources", `events/2/resources/${sun}`],
    ["a file of the archived source", "events/1/data/notes.json", "events/2/data/notes.json"],
    ["the archived source", "events/1/data", "events/2/data/notes.json"],
    ["the blocks of the newest package", "events/1/blocks.csv", "events/2/blocks.csv"],
    ["the newest package", "events/1", "events/2/blocks.csv"],
    ["all packages", "", "events/2/data/notes.json"],
  ])("brings back %s, once", async (_, lost, restored) => {
    const datastoreId = (await vault.import()).datastoreGuid!;
    rmSync(datastoreFile(datastoreId, lost), { recursive: true });
    // The new package gets number 2 even where package 1 is gone from the disk, so the number of a
    // lost package is not given out again.
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: 2 });
    expect(readFileSync(datastoreFile(datastoreId, restored), "utf8")).toBeTruthy();
    // Package 2 holds both attachments, also in the cases where just one of them or none was lost.
    for (const text of ["sun", "moon"]) {
      const path = datastoreFile(datastoreId, `events/2/resources/${hashNameOf(text, ".png")}`);
      expect(readFileSync(path, "utf8")).toBe(text);
    }
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
  });

  it("brings an attachment again that was cut short or written in, and leaves that where it lies", async () => {
    const datastoreId = (await vault.import()).datastoreGuid!;
    const readSun = (event: number) =>
      readFileSync(datastoreFile(datastoreId, `events/${event}/resources/${sun}`), "utf8");
    // The damaged file keeps its name, so a look at whether it exists would not find the damage.
    // It stays in package 1, and package 2 gets a good copy.
    writeFileSync(datastoreFile(datastoreId, `events/1/resources/${sun}`), "sunrise");
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: 2 });
    expect([1, 2].map(readSun)).toEqual(["sunrise", "sun"]);
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
  });

  it("writes no package for an attachment that can't be read", async () => {
    // A folder with the name of an image stands for an attachment that can't be read. Were it
    // counted as lost, each import would try to bring it back with a new package.
    mkdirSync(join(vault.folder, "source/folder.png"));
    const datastoreId = (await vault.import()).datastoreGuid!;
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
  });

  it("completes an archive that may never have been whole when the user imports by hand", async () => {
    const datastoreId = (await vault.import()).datastoreGuid!;
    // With the manifest gone as well, nothing in the package tells which files its archive should
    // hold.
    for (const name of ["notes.json", "source-manifest.json"]) {
      rmSync(datastoreFile(datastoreId, `events/1/data/${name}`));
    }
    // An automatic import leaves such an archive alone. A manual one completes it, and the next
    // manual one finds nothing more to do.
    expect(await vault.import({ datastoreId, importType: "auto" })).toMatchObject({ eventSequence: null });
    expect(await vault.import({ datastoreId, importType: "manual" })).toMatchObject({ eventSequence: 2 });
    expect(await vault.import({ datastoreId, importType: "manual" })).toMatchObject({ eventSequence: null });
  });

  it("brings back an archive of which only a package without a source is left", async () => {
    vault.writeSource(OLD);
    const datastoreId = (await vault.import()).datastoreGuid!;
    // Parsing anew from empty data writes package 2 without an archived source, so removing
    // package 1 takes the last copy of the source away.
    await vault.import({ datastoreId, forceReparse: true, source: { type: "data", data: {} } });
    rmSync(datastoreFile(datastoreId, "events/1"), { recursive: true });
    expect(await vault.import({ datastoreId, importType: "manual" })).toMatchObject({ eventSequence: 3 });
    expect(readFileSync(datastoreFile(datastoreId, "events/3/data/notes.json"), "utf8")).toBeTruthy();
  });

  it("writes no package for an archive that was given up on purpose", async () => {
    const datastoreId = (await vault.import()).datastoreGuid!;
    vault.writeSource(NEW, ["sun", "moon"]);
    await vault.import({ datastoreId });
    const marker = { prunedAt: 1, reclaimedBytes: 1, rewindTipSequence: 3 };
    // Unlike the files that other tests simply delete, this archive is marked as pruned before it
    // is reclaimed, and so its absence is not taken for a loss.
    await writeDataArchivePrunedMarker(datastoreFile(datastoreId, ""), 2, marker);
    await reclaimDataArchive(datastoreFile(datastoreId, ""), 2);
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
  });

  it("tells in the next package what the lost one told", async () => {
    const datastoreId = (await vault.import()).datastoreGuid!;
    vault.writeSource(NEW, ["sun", "moon"]);
    await vault.import({ datastoreId });
    rmSync(datastoreFile(datastoreId, "events/2"), { recursive: true });
    await vault.import({ datastoreId });
    const history = await readPackageHistory(datastoreFile(datastoreId, ""));
    // Package 3 takes the place of the lost package 2: its contents before are those of package 1,
    // so the history has no gap although the number 2 is missing.
    expect(history).toEqual([
      { sequence: 1, contents: contentsOf(OLD), contentsBefore: {} },
      { sequence: 3, contents: contentsOf(NEW), contentsBefore: contentsOf(OLD) },
    ]);
  });

  it("brings an attachment that could not be read before", async () => {
    vault.writeSource(OLD, ["sun"]);
    const datastoreId = (await vault.import()).datastoreGuid!;
    vault.writeSource(OLD, ["sun", "moon"]);
    // The blocks are the same both times, so it is the attachment alone that brings about package
    // 2.
    expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: 2 });
    await expectSoundHistory(vault, datastoreId, [contentsOf(OLD), contentsOf(OLD)], ["sun", "moon"]);
  });
});

describe("an import that fails after its blocks were written", () => {
  // A function, because `vault` is first set in `beforeEach`, after the body of `describe` has
  // run.
  const stagingDir = () => join(vault.folder, ".import-staging");

  it.each([
    {
      failure: "can't be staged",
      // A plain file where the staging folder belongs makes staging fail. Each `arrange` returns
      // the function that undoes its obstacle.
      arrange: () => {
        rmSync(stagingDir(), { recursive: true });
        writeFileSync(stagingDir(), "In the way");
        return () => rmSync(stagingDir());
      },
    },
    {
      failure: "can't be committed",
      arrange: () => {
        // The spy sits on the prototype to reach the manager that the import creates for itself.
        // It has to be restored, or the import that makes up for the failure would fail too.
        const commit = vi.spyOn(EventPackageManager.prototype, "commitEventPackage");
        commit.mockRejectedValue(new Error("The disk is full"));
        return () => commit.mockRestore();
      },
    },
  ])("is made up for by the next one when its package $failure", async ({ arrange }) => {
    const datastoreId = (await vault.import()).datastoreGuid!;
    vault.writeSource(NEW, ["sun", "star"]);
    const repair = arrange();
    await expect(vault.import({ datastoreId }, "unlucky")).rejects.toThrow();
    // The blocks are in the vault already although no package tells of them, so the next import
    // finds no difference between source and vault.
    expect(vault.contents()).toEqual(contentsOf(NEW));

    repair();
    // As if the user had cancelled the import, which ends its thread.
    const lock = { pid: process.pid, importId: "unlucky", acquiredAt: new Date().toISOString() };
    // The lock names the living process of this test, so the process id can't show that its holder
    // has ended. The next import must get past it nonetheless.
    writeFileSync(datastoreFile(datastoreId, ".import-writer.lock"), JSON.stringify(lock));
    await vault.import({ datastoreId });
    const states = [contentsOf(OLD), contentsOf(NEW)];
    await expectSoundHistory(vault, datastoreId, states, ["sun", "moon", "star"]);
    const counts = "added_blocks, changed_blocks, deleted_blocks, deleted_root_blocks";
    // The failed import has no row of its own. Its changes are counted in the event of the import
    // that made up for it, which had no blocks left to change.
    expect(vault.client.db.all(`SELECT ${counts} FROM event_update`)).toEqual([
      { added_blocks: 1, changed_blocks: 1, deleted_blocks: 1, deleted_root_blocks: 1 },
    ]);
  });
});

it("goes on from the newest package when the blocks of an interrupted import were cleared", async () => {
  const { client } = vault;
  // Taken before the spy replaces the method, so that other statements still reach the real
  // client.
  const execute = client.execute.bind(client);
  const failure = vi.spyOn(client, "execute").mockImplementation(async (sql, args) => {
    // The package is committed, and now its event is to be recorded.
    if (sql === "BEGIN IMMEDIATE") throw new Error("The disk is full");
    return execute(sql, args);
  });
  // The failing import returns no result, but its import id becomes the guid of the datastore, so
  // the test can name the datastore afterwards.
  const datastoreId = "first";
  await expect(vault.import({}, datastoreId)).rejects.toThrow("The disk is full");
  failure.mockRestore();
  // Now the vault is behind the committed package. The next import has to fill it again and write
  // a second package with the same contents.
  client.db.run("DELETE FROM block");

  await vault.import({ datastoreId });
  await expectSoundHistory(vault, datastoreId, [contentsOf(OLD), contentsOf(OLD)], ["sun", "moon"]);
});

it("parses a datastore anew without touching what its blocks say", async () => {
  const datastoreId = (await vault.import()).datastoreGuid!;
  const { db } = vault.client;
  const annotations = () => db.all("SELECT annotations_text, annotations_blocks FROM block ORDER BY _id");
  const parsed = annotations();
  // Wipes what parsing had derived, so that the comparison below fails unless the blocks were
  // really parsed anew.
  db.run("UPDATE block SET annotations_text = '', annotations_blocks = '[]'");
  // The source is empty, yet no block may be deleted: parsing anew works on the blocks in the
  // vault.
  const source = { type: "data", data: {} } as const;
  expect(await vault.import({ datastoreId, forceReparse: true, source })).toMatchObject({ eventSequence: 2 });

  expect(annotations()).toEqual(parsed);
  expect(vault.contents()).toEqual(contentsOf(OLD));
  expect(db.all("SELECT total_blocks, reparsed_blocks, event_sequence FROM event_reparse")).toEqual([
    { total_blocks: 3, reparsed_blocks: 3, event_sequence: 2 },
  ]);
  expect(await vault.import({ datastoreId })).toMatchObject({ eventSequence: null });
});

it("tells when it only has to be repeated because the vault stayed locked", async () => {
  // The outer message says nothing of a lock, so the import has to look at the `cause` to tell
  // this failure from a lasting one.
  const write = vi.spyOn(BlockWriter.prototype, "writeBlocksByLevel").mockImplementationOnce(() => {
    throw new Error("Retries exhausted", { cause: new Error("database is locked") });
  });
  await expect(vault.import()).rejects.toMatchObject({
    code: "DATABASE_WRITE_FAILED",
    details: { recoverable: true, transientLock: true },
  });
  write.mockRestore();
});
