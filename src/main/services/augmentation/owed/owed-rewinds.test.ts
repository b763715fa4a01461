/*
 * Checks how what a rewind owes is derived, retried or given up, with a started subsystem and a
 * ledger entry written by hand. The helper leaves a temporary database and a matching entry with
 * only the embedding owed; each test then resumes the datastore and compares jobs, ledger and
 * files. Jobs run on after the call returns, so their effects are awaited by polling.
 */
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { readHealthSidecar } from "../../../features/import-v2/packages/health-sidecar.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import { listOwedRewindEntries, writeOwedLedgerEntry } from "../../datastore/rewind/owed-ledger.ts";
import { NotesRunner } from "../testing/notes-operation.ts";
import { leaveTempDb, openVaults, VAULT } from "../testing/open-vaults.ts";

/** A datastore that went back to an earlier state, by which these notes have come back. */
async function rewindLetters(runner: NotesRunner, ...notes: string[]) {
  const world = await openVaults(runner);
  const datastoreId = world.addDatastore("letters");
  const datastore = { vaultId: VAULT, datastoreGuid: "letters", datastoreId };
  const reaugmentTempDbPath = leaveTempDb(world.folder, "rewind-7", notes);
  const counts = { blockCount: 0, blocksAdded: notes.length, blocksModified: 0, blocksDeleted: 0 };
  writeOwedLedgerEntry(createQueryBuilderDatastoreMetadataKv(world.vault()), datastoreId, {
    embedding: "owed",
    eventSequence: 7,
    importId: "rewind-7",
    reaugmentTempDbPath,
    ...counts,
  });
  // Reads the ledger afresh at each call, so a test sees the state of that moment.
  const listOwed = () => listOwedRewindEntries(world.vault().raw, datastoreId);
  return { ...world, datastore, reaugmentTempDbPath, listOwed };
}

it("derives anew what a rewind has changed, and then owes nothing", async () => {
  const runner = new NotesRunner();
  const { start, datastore, listOwed, reaugmentTempDbPath, importNotes } = await rewindLetters(runner, "old");
  const { subsystem, listJobs } = await start();
  // Holds the job at its note, so that it is still active during the second resume and the import
  // below.
  const release = Promise.withResolvers<void>();
  runner.beforeNote = () => release.promise;
  const resume = () => subsystem.reaugmentOwedRewinds(datastore);
  expect(await resume()).toEqual({ examined: 1, reenqueued: 1, sweptSidecar: 0 });
  // The entry is still owed and therefore examined, but the held job covers its only owed column,
  // so no second job is made.
  expect(await resume()).toEqual({ examined: 1, reenqueued: 0, sweptSidecar: 0 });
  // This import arrives while the rewind's job is held. The order "old", "new" below shows that it
  // has to wait its turn.
  importNotes("letters", ["new"]);
  expect(existsSync(reaugmentTempDbPath)).toBe(true);

  release.resolve();
  await vi.waitFor(() => expect(runner.derived).toEqual(["old", "new"]), 10_000);
  expect(await listJobs()).toMatchObject([{ sourceType: "reprocess" }, { sourceType: "import" }]);
  await vi.waitFor(() => expect(existsSync(reaugmentTempDbPath)).toBe(false), 10_000);
  // Needs no polling: the ledger is written before the consumer is marked done, so once the file
  // is gone the entry is gone too.
  expect(listOwed()).toEqual([]);
});

it("tries again over the same changes after a failure, but not at once", async () => {
  const runner = new NotesRunner();
  const { start, datastore, listOwed, reaugmentTempDbPath } = await rewindLetters(runner, "old");
  const { subsystem, listJobs } = await start();
  runner.beforeNote = () => {
    throw new Error("unreadable");
  };
  await subsystem.reaugmentOwedRewinds(datastore);
  await vi.waitFor(async () => expect(await listJobs()).toMatchObject([{ status: "failed" }]), 10_000);
  // A failed job clears neither record, and both are needed for the next attempt.
  expect([listOwed().length, existsSync(reaugmentTempDbPath)]).toEqual([1, true]);

  runner.beforeNote = () => {};
  // The failed job no longer counts as active, so the column is free to be enqueued again.
  expect(await subsystem.reaugmentOwedRewinds(datastore)).toMatchObject({ reenqueued: 1 });
  await vi.waitFor(() => expect(listOwed()).toEqual([]), 10_000);
  expect(runner.derived).toEqual(["old"]);
});

it("notes where changes are gone from which something was still to be derived", async () => {
  const { start, datastore, listOwed, dataPath, vault } = await rewindLetters(new NotesRunner(), "old");
  const datastoreDir = join(dataPath, "datastores/letters");
  mkdirSync(datastoreDir, { recursive: true });
  const { subsystem, listJobs } = await start();
  const [entry] = listOwed();
  // Written under the same event sequence, this replaces the entry, as the single entry counted
  // below confirms. Only the path differs, and no file lies there.
  writeOwedLedgerEntry(createQueryBuilderDatastoreMetadataKv(vault()), datastore.datastoreId, {
    ...entry!,
    reaugmentTempDbPath: "/gone.sqlite",
  });
  expect(await subsystem.reaugmentOwedRewinds(datastore)).toMatchObject({ reenqueued: 0, sweptSidecar: 1 });
  // No job is made without the file, yet the entry stays owed.
  expect([await listJobs(), listOwed().length]).toEqual([[], 1]);
  const health = await readHealthSidecar(datastoreDir);
  expect(health).toMatchObject({ health: { derivedStateAbandoned: { rewindEventSequences: [7] } } });
});
