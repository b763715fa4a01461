/*
 * Runs rewinds on vaults in temporary folders, into which small trees of notes are imported as
 * successive events, and then compares the blocks and the chain of event packages. The first tests
 * let a rewind succeed, be refused or fail by itself. The later ones kill it at named points, copy
 * the vault folder as it was left there, and have reconcileRewinds settle the copy. Nearly all of
 * them end in expectSoundHistory, since right blocks alone do not prove that later rewinds still
 * find their way.
 */
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import Database from "better-sqlite3";
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { FAULT_LABELS } from "../../../features/import-v2/packages/fault-labels.ts";
import {
  type CrashImages,
  takeCrashImages,
} from "../../../features/import-v2/pipeline/testing/crash-images.ts";
import {
  contentsOf,
  type Note,
  NotesVault,
} from "../../../features/import-v2/pipeline/testing/notes-import.ts";
import { readPackageHistory } from "../../../features/import-v2/pipeline/testing/package-history.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { createRawDatastoreMetadataKv } from "../datastore-metadata-kv.ts";
import { listOwedRewindEntries } from "./owed-ledger.ts";
import type { ClearRemovedVectors } from "./rewind-effects.ts";
import { reconcileRewinds } from "./run-rewind-task.ts";
import { locateNotes, rewindNotes } from "./testing/rewind-notes.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * The steps between these states cover each kind of change. From FIRST to SECOND a and a1 get
 * other texts, b goes, and c comes with c1. THIRD brings b back, changes c, takes c1 away and adds
 * d.
 */
const FIRST: readonly Note[] = [
  { id: "a", content: "  **Alpha**\n", children: [{ id: "a1", content: "One" }] },
  { id: "b", content: "Beta" },
];
const SECOND: readonly Note[] = [
  { id: "a", content: "Alpha 2", children: [{ id: "a1", content: "Uno" }] },
  { id: "c", content: "Gamma", children: [{ id: "c1", content: "Three" }] },
];
const THIRD: readonly Note[] = [
  { id: "b", content: "Beta" },
  { id: "c", content: "Gamma 3" },
  { id: "d", content: "Delta" },
];

/**
 * Holds what has to outlive a single test: the vault that is killed in beforeAll and the older
 * database saved there.
 */
const root = mkdtempSync(join(tmpdir(), "kestrune-test-"));
afterAll(() => rmSync(root, { recursive: true, force: true }));

async function openVault(folder = tempFolder()): Promise<NotesVault> {
  const vault = new NotesVault(folder);
  await vault.open();
  // Vitest ties this hook to the running test, so openVault works only inside one. The connection
  // is closed even when an expectation fails.
  onTestFinished(() => vault.client.close());
  return vault;
}

/**
 * Settling changes the files, and one crash image serves several tests, so each works on a copy of
 * its own.
 */
async function openCopy(folder: string): Promise<NotesVault> {
  const copy = tempFolder();
  cpSync(folder, copy, { recursive: true });
  return openVault(copy);
}

/** Imports each of these states into one datastore, and gives its GUID. */
async function importStates(vault: NotesVault, ...states: readonly (readonly Note[])[]): Promise<string> {
  let datastoreId: string | undefined;
  for (const notes of states) {
    vault.writeSource(notes, ["kept"]);
    // The first import passes no id and learns the GUID from the result; the later ones pass it
    // on. The states thus become events 1, 2 and so on of one datastore. At least one state has to
    // be given.
    const result = await vault.import(datastoreId ? { datastoreId } : {});
    datastoreId ??= result.datastoreGuid;
  }
  return datastoreId!;
}

/** All that the vault tells of its blocks but the numbers of their rows. */
function blocksOf({ client }: NotesVault): unknown[] {
  // A block that is deleted and comes back may have another row number, so parent and root are
  // told by their source_uid and _id is blanked. These columns stand after block.* because in the
  // row object the last column of a name wins.
  return client.db.all(`
    SELECT block.*, parent.source_uid AS container, root.source_uid AS root_id, NULL AS _id FROM block
    LEFT JOIN block AS parent ON parent._id = block.container LEFT JOIN block AS root ON root._id = block.root_id
    ORDER BY block.source_uid`);
}

/** Each package leads to the next, and the last one to what the vault holds. */
async function expectSoundHistory(vault: NotesVault, guid: string): Promise<void> {
  const datastoreDir = join(vault.folder, "datastores", guid);
  const history = await readPackageHistory(datastoreDir);
  const states = history.map(({ contents }) => contents);
  // What a package starts from must be what the one before it ended with, and the first starts
  // from nothing. For three packages the states before are {}, the first and the second.
  expect(history.map(({ contentsBefore }) => contentsBefore)).toEqual([{}, ...states.slice(0, -1)]);
  expect(states.at(-1)).toEqual(vault.contents());
  // Once nothing is left to settle, no journal may lie in the folder.
  expect(readdirSync(datastoreDir).filter((name) => name.startsWith(".rewind-commit"))).toEqual([]);
}

it("brings exactly the blocks of an earlier event back, as often as wanted", async () => {
  const vault = await openVault();
  const guid = await importStates(vault, FIRST);
  // Whole rows are kept here and not just the texts, so that a rewind which loses a position or a
  // parent is noticed too.
  const first = blocksOf(vault);
  vault.writeSource(SECOND, ["kept"]);
  await vault.import({ datastoreId: guid });
  const second = blocksOf(vault);

  const outcome = await rewindNotes(vault, guid, 1);
  expect(blocksOf(vault)).toEqual(first);
  // From SECOND back to FIRST b returns, a and a1 get their old texts, and c and c1 go: 1
  // resurrected, 2 modified, 2 deleted. That leaves a, a1 and b, so 3 blocks. The rewind counts as
  // an event itself, number 3 after the tip 2.
  expect(outcome).toMatchObject({
    status: "completed",
    newEventSequence: 3,
    targetSequence: 1,
    sourceTipSequence: 2,
    cascadeDeletedBlocks: 0,
    resourcesCarriedForward: 1,
    stats: { resurrected: 1, modified: 2, deleted: 2, unchanged: 0, blockCountAfter: 3 },
  });
  // The first rewind has made event 3 the tip, so 2 is now an earlier state, and going there
  // undoes that rewind.
  await rewindNotes(vault, guid, 2);
  expect(blocksOf(vault)).toEqual(second);
  await expectSoundHistory(vault, guid);
  // Both rewinds stay on the list, each with its own numbers. Event 4 is the reverse of event 3:
  // it adds c and c1, changes a and a1 and deletes b.
  expect(listOwedRewindEntries(vault.client.raw, 1)).toMatchObject([
    { eventSequence: 3, embedding: "owed", blocksAdded: 1, blocksModified: 2, blocksDeleted: 2 },
    { eventSequence: 4, embedding: "owed", blocksAdded: 2, blocksModified: 2, blocksDeleted: 1 },
  ]);
});

it("gives blocks that come back their tags, except for those that the user has taken off since", async () => {
  const vault = await openVault();
  const guid = await importStates(vault, FIRST);
  const { db } = vault.client;
  const [dear, old] = ["dear", "old"].map((name) => addRow(db, "tag", { name }));
  // Looked up on each call, since b may come back under another row number.
  const blockId = () => db.get<{ _id: number }>("SELECT _id FROM block WHERE source_uid = 'b'")!._id;
  const tags = () => db.all("SELECT tag_id FROM tag_item_block WHERE block_id = ?", blockId());
  for (const tag_id of [dear, old]) addRow(db, "tag_item_block", { tag_id, block_id: blockId() });
  vault.writeSource(SECOND);
  await vault.import({ datastoreId: guid });
  await rewindNotes(vault, guid, 1);
  expect(tags()).toEqual([{ tag_id: dear }, { tag_id: old }]);

  db.run("DELETE FROM tag_item_block WHERE tag_id = ?", old);
  // The source still holds SECOND, so this import takes b away a second time. By then b carries
  // only one tag, and the other, though it was there at event 1, must not return with it.
  await vault.import({ datastoreId: guid });
  await rewindNotes(vault, guid, 1);
  expect(tags()).toEqual([{ tag_id: dear }]);
});

it("removes most of a datastore only when the user has said so", async () => {
  const vault = await openVault();
  const children = Array.from({ length: 60 }, (_, index) => ({ id: `c${index}`, content: "New" }));
  // FIRST has 3 blocks; c and its 60 children make 64. Going back removes 61 of them.
  const guid = await importStates(vault, FIRST, [...FIRST, { id: "c", content: "Gamma", children }]);
  const before = blocksOf(vault);
  // The text "true" is truthy but is not the boolean, and must not pass for consent.
  const confirmation = { acknowledgeMassDeletion: "true" as unknown as boolean };
  expect(await rewindNotes(vault, guid, 1, { confirmation })).toMatchObject({
    status: "confirmation-required",
    cascadeInclusiveCount: 61,
    previousCount: 64,
  });
  // The request for consent must come before anything is written: the same blocks, no folder for a
  // third event and nothing left in the temporary folder.
  expect(blocksOf(vault)).toEqual(before);
  expect(readdirSync(join(vault.folder, "datastores", guid, "events"))).toEqual(["1", "2"]);
  expect(readdirSync(join(vault.folder, "temp"))).toEqual([]);

  await rewindNotes(vault, guid, 1, { confirmation: { acknowledgeMassDeletion: true } });
  expect(vault.contents()).toEqual(contentsOf(FIRST));
});

it("refuses what is no earlier state, or has become none meanwhile, and blocks that can't be told apart", async () => {
  const vault = await openVault();
  const guid = await importStates(vault, FIRST, SECOND);
  // With two events the tip is 2, so 1 is the only valid target. The keys reach the loop as
  // strings and are turned back into numbers there.
  const refusals = {
    0: "targetSequence 0 is invalid (must be >= 1).",
    1.5: "targetSequence 1.5 must be an integer.",
    2: "Rewind no-op: targetSequence 2 equals the current tip 2.",
    3: "targetSequence 3 exceeds tip 2.",
  };
  for (const [target, reason] of Object.entries(refusals)) {
    await expect(rewindNotes(vault, guid, Number(target))).rejects.toThrow(reason);
  }
  // Blocks are matched by source_uid. With a second "a" in the datastore a rewind could not know
  // which of the two it has to change.
  addRow(vault.client.db, "block", { datastore: 1, source_uid: "a" });
  await expect(rewindNotes(vault, guid, 1)).rejects.toMatchObject({ exampleSourceUid: "a" });
});

it("ends at once what fails after the blocks have changed, and undoes what fails before", async () => {
  const vault = await openVault();
  const guid = await importStates(vault, FIRST, SECOND);
  // This step comes after the blocks have changed, so its failure must not undo them, and the
  // rewind still counts as completed. Only the first call is rejected.
  const clearRemovedVectors = vi.fn().mockRejectedValueOnce(new Error("The disk is full"));
  const outcome = await rewindNotes(vault, guid, 1, { clearRemovedVectors });
  expect(outcome.status).toBe("completed");
  await expectSoundHistory(vault, guid);

  // Going to event 2 has to insert c, so the trigger stops the rewind amid its block changes.
  // ABORT takes back only the statement that fails; the rewind must undo the others itself, and
  // leave neither a package nor staged files.
  vault.client.raw.exec(`
    CREATE TRIGGER no_gamma BEFORE INSERT ON block WHEN new.source_uid = 'c'
    BEGIN SELECT RAISE(ABORT, 'No gamma'); END`);
  await expect(rewindNotes(vault, guid, 2)).rejects.toThrow("No gamma");
  expect(vault.contents()).toEqual(contentsOf(FIRST));
  await expectSoundHistory(vault, guid);
  expect(readdirSync(join(vault.folder, ".import-staging"))).toEqual([]);
});

it("makes up for the changes of an interrupted import that no package holds", async () => {
  const vault = await openVault();
  const guid = await importStates(vault, FIRST, SECOND);
  // Puts the vault into the state of an import that was killed after changing a block and before
  // storing its package: the text differs from event 2, and a package is noted as owed.
  vault.client.db.run("UPDATE block SET content = 'Half imported' WHERE source_uid = 'a'");
  const owed = JSON.stringify({ isOlderOwed: true });
  createRawDatastoreMetadataKv(vault.client.raw).write(1, "import.package.owed", owed);
  const snapshots = [1, 2].map((event) =>
    join(vault.folder, "datastores", guid, "events", String(event), "blocks.csv"),
  );
  // Without either snapshot the rewind is refused. That refusal must spoil nothing, as the same
  // call has to succeed once the files are back.
  for (const snapshot of snapshots) renameSync(snapshot, `${snapshot}.away`);
  await expect(rewindNotes(vault, guid, 1)).rejects.toThrow("Update it first");
  for (const snapshot of snapshots) renameSync(`${snapshot}.away`, snapshot);
  await rewindNotes(vault, guid, 1);
  expect(vault.contents()).toEqual(contentsOf(FIRST));
  await expectSoundHistory(vault, guid);
});

describe("a rewind that is killed", () => {
  // The order matters, as the tests below pick points by position. The first two lie before the
  // block change, so a rewind killed there is undone; from the third on it is carried to its end.
  const points: readonly string[] = [
    FAULT_LABELS.REWIND_BEFORE_MARKER,
    FAULT_LABELS.REWIND_BEFORE_BLOCK_MUTATION,
    FAULT_LABELS.REWIND_AFTER_MUTATION_BEFORE_MARKER_ADVANCE,
    FAULT_LABELS.REWIND_AFTER_BLOCK_MUTATION,
    FAULT_LABELS.REWIND_AFTER_EVENT_ROW_BEFORE_OWED,
    FAULT_LABELS.REWIND_AFTER_EVENT_COMMIT,
    FAULT_LABELS.REWIND_BEFORE_VECTORS_CLEARED,
    FAULT_LABELS.REWIND_AFTER_VECTORS_CLEARED,
  ];
  const untouched = points.slice(0, 2);
  let guid: string;
  let images: CrashImages;
  let olderDatabase: string;
  beforeAll(async () => {
    // Made by hand because openVault needs a running test, and beforeAll is outside of one.
    const vault = new NotesVault(mkdtempSync(join(root, "vault-")));
    await vault.open();
    guid = await importStates(vault, [{ id: "z", content: "Zero" }]);
    olderDatabase = join(root, "older.db");
    // This copy knows event 1 only, while the packages of events 2 and 3 are still to come on the
    // disk.
    await vault.client.raw.backup(olderDatabase);
    for (const notes of [FIRST, SECOND]) {
      vault.writeSource(notes, ["kept"]);
      await vault.import({ datastoreId: guid });
    }
    // Event 1 is "Zero", 2 is FIRST and 3 is SECOND. The rewind to 2 therefore brings FIRST back
    // as event 4 when it is ended, and leaves SECOND when it is undone.
    images = await takeCrashImages(vault, points, guid, () => rewindNotes(vault, guid, 2));
    await vault.client.close();
  });
  const settle = (vault: NotesVault) => reconcileRewinds(locateNotes(vault, guid), async () => {});

  it.each(points)("at %s is ended or undone at the next start", async (point) => {
    const vault = await openCopy(images.get(point)!);
    await settle(vault);
    const isUndone = untouched.includes(point);
    expect(vault.contents()).toEqual(contentsOf(isUndone ? SECOND : FIRST));
    // An undone rewind must owe nothing, and an ended one must be listed exactly once.
    expect(listOwedRewindEntries(vault.client.raw, 1)).toHaveLength(isUndone ? 0 : 1);
    await expectSoundHistory(vault, guid);
    expect(readdirSync(join(vault.folder, ".import-staging"))).toEqual([]);
  });

  // Takes the second to the sixth point. Here an import gets in before the rewind is settled, and
  // settling must not put the rewound blocks over the imported ones.
  it.each(points.slice(1, 6))("at %s is ended or undone after an import", async (point) => {
    const vault = await openCopy(images.get(point)!);
    vault.writeSource(THIRD, ["kept"]);
    await vault.import({ datastoreId: guid });
    await settle(vault);
    expect(vault.contents()).toEqual(contentsOf(THIRD));
    await expectSoundHistory(vault, guid);
    // The blocks alone could be right by chance; going back once more shows that event 2 can still
    // be rebuilt through the packages around the killed rewind.
    await rewindNotes(vault, guid, 2);
    expect(vault.contents()).toEqual(contentsOf(FIRST));
  });

  // The fourth and fifth points: the blocks have changed, but the event is not committed in full.
  it.each(points.slice(3, 5))(
    "at %s leaves a history into which an older database finds back",
    async (point) => {
      const folder = tempFolder();
      cpSync(images.get(point)!, folder, { recursive: true });
      // The -wal and -shm files belong to the database they were written for, and must not be left
      // beside the older one that takes its place.
      for (const ending of ["", "-wal", "-shm"]) rmSync(join(folder, `vault.db${ending}`), { force: true });
      cpSync(olderDatabase, join(folder, "vault.db"));
      const vault = await openVault(folder);
      await settle(vault);
      // The older database has never seen the rewound blocks, and settling must not force them on
      // it.
      expect(vault.contents()).toEqual({ z: "Zero" });
      vault.writeSource(THIRD, ["kept"]);
      await vault.import({ datastoreId: guid });
      await expectSoundHistory(vault, guid);
      // Event 3 is younger than this database, so it can only be reached if the import has joined
      // it to the packages on the disk.
      await rewindNotes(vault, guid, 3);
      expect(vault.contents()).toEqual(contentsOf(SECOND));
      await expectSoundHistory(vault, guid);
    },
  );
});

describe("of a rewind that was killed", () => {
  const isMarker = (name: string) => name.startsWith(".rewind-commit");

  /** Kills it at this point, and tells where its files are. */
  async function killRewind(point: string) {
    // Two events are imported, so the killed rewind is number 3 and its package is staged in a
    // folder of that name.
    const original = await openVault();
    const guid = await importStates(original, FIRST, SECOND);
    const images = await takeCrashImages(original, [point], guid, () => rewindNotes(original, guid, 1));
    const vault = await openCopy(images.get(point)!);
    const datastoreDir = join(vault.folder, "datastores", guid);
    const stagedPackage = join(vault.folder, ".import-staging", guid, "3");
    // The marker must exist at the chosen point: if none is found, join throws on undefined.
    const marker = join(datastoreDir, readdirSync(datastoreDir).find(isMarker)!);
    const settle = (clearRemovedVectors: ClearRemovedVectors = async () => {}) =>
      reconcileRewinds(locateNotes(vault, guid), clearRemovedVectors);
    return { vault, guid, datastoreDir, stagedPackage, marker, settle };
  }

  it("everything is kept until its journal can be read", async () => {
    const { vault, guid, marker, settle } = await killRewind(FAULT_LABELS.REWIND_AFTER_BLOCK_MUTATION);
    const journal = readFileSync(marker);
    // An emptied journal says nothing of how far the rewind came. Settling reports no outcome and
    // must keep the staged package, without which the later roll-forward could not store its
    // event.
    writeFileSync(marker, "");
    expect(await settle()).toEqual([]);
    writeFileSync(marker, journal);
    // A half-written temporary file beside the marker must not count as a second journal: exactly
    // one outcome is expected.
    writeFileSync(`${marker}.tmp.1`, "");
    expect(await settle()).toMatchObject([{ outcome: "rolled-forward" }]);
    expect(listOwedRewindEntries(vault.client.raw, 1)).toHaveLength(1);
    await expectSoundHistory(vault, guid);
  });

  it("nothing but its own files goes when it is undone", async () => {
    const { datastoreDir, stagedPackage, settle } = await killRewind(
      FAULT_LABELS.REWIND_BEFORE_BLOCK_MUTATION,
    );
    // An import has taken the number over, and was killed as soon as it had stored an attachment.
    rmSync(stagedPackage, { recursive: true });
    // The rewind's own package had only been staged, so this folder belongs to the import though
    // it bears the same number. Deleting by number would take the photo along.
    const attachments = join(datastoreDir, "events", "3", "resources");
    mkdirSync(attachments, { recursive: true });
    writeFileSync(join(attachments, "photo"), "");
    expect(await settle()).toMatchObject([{ outcome: "rolled-back" }]);
    expect(readdirSync(attachments)).toEqual(["photo"]);
  });

  it("a lost package is noted once, and the blocks stay", async () => {
    const { vault, guid, stagedPackage, settle } = await killRewind(FAULT_LABELS.REWIND_AFTER_BLOCK_MUTATION);
    // The blocks have already changed but the package that describes the change is gone, so the
    // rewind can be neither stored in full nor undone.
    rmSync(stagedPackage, { recursive: true });
    await settle();
    // The first call has noted the loss and removed the journal, so the second finds nothing to
    // do.
    expect(await settle()).toEqual([]);
    expect(vault.contents()).toEqual(contentsOf(FIRST));
    const rows = vault.client.db.all(
      "SELECT event_sequence, no_package, event_package_path FROM event_rewind",
    );
    expect(rows).toEqual([{ event_sequence: 3, no_package: 1, event_package_path: null }]);
    await rewindNotes(vault, guid, 2);
    expect(vault.contents()).toEqual(contentsOf(SECOND));
    await expectSoundHistory(vault, guid);
    vault.writeSource(THIRD, ["kept"]);
    await vault.import({ datastoreId: guid });
    await rewindNotes(vault, guid, 1);
    expect(vault.contents()).toEqual(contentsOf(FIRST));
    await expectSoundHistory(vault, guid);
    // Events 1 and 2 could be reached across the gap, but event 3 has no package to be rebuilt
    // from.
    await expect(rewindNotes(vault, guid, 3)).rejects.toThrow("Chain hole");
  });

  it("the vectors of blocks that an import has brought back stay", async () => {
    const { vault, guid, settle } = await killRewind(FAULT_LABELS.REWIND_AFTER_BLOCK_MUTATION);
    vault.writeSource(THIRD);
    await vault.import({ datastoreId: guid });
    const cleared: unknown[] = [];
    // Runs in place of the real clearing and reads from the sidecar which blocks it would be asked
    // to forget.
    await settle(async ({ reaugmentTempDbPath }) => {
      const sidecar = new Database(reaugmentTempDbPath, { readonly: true });
      cleared.push(...sidecar.prepare("SELECT source_uid FROM removed_source_uids").pluck().all());
      sidecar.close();
    });
    // The rewind to FIRST removed c and c1. THIRD has c again but not c1, so only the vectors of
    // c1 may go.
    expect(cleared).toEqual(["c1"]);
  });
});
