/*
 * Exercises the resource index from its first build to its upkeep. The early tests lay out event
 * folders on disk, let the index be built from them, then damage it and check which reason is
 * given for the rebuild. Another holds the writer lock to show that nothing is written meanwhile.
 * The last one needs no disk, because merging works on plain objects.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { buildResourceIndexEntries } from "./build-resource-index-entries.ts";
import { acquireDatastoreLock } from "./datastore-write-lock.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { loadResourceIndex, mergeIndexEntries, type ResourceIndex } from "./resource-index.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";

/**
 * With one argument, the file was first seen in the event that owns it.
 */
const owned = (ownerEventSequence: number, firstSeenEventSequence = ownerEventSequence) =>
  expect.objectContaining({ ownerEventSequence, firstSeenEventSequence });

// "carried" moves to its newest holder, 5, but stays first seen at 2. "moved" is retained in both
// events that list it, so no folder holds its bytes and it gets no entry.
it("is built from what the events hold", async () => {
  const { commit, datastoreDir, store, write } = datastoreFolder();
  commit(2, { carried: "added", moved: "retained", lost: "added" });
  commit(5, { carried: "unchanged" });
  commit(10, { moved: "retained" });
  // The manifest beside this file has nothing but a schema version, so the entry falls back to the
  // hash name and the type "other".
  store(3, "loose");
  write(3, "manifest.json", '{"schemaVersion":"kestrune.resource-manifest.v2"}');
  // Neither a folder among the files nor an events folder whose name is not a plain number may add
  // an entry.
  mkdirSync(join(datastoreDir, "events/3/resources/folder"));
  mkdirSync(join(datastoreDir, "events/5.merge-tmp/resources"), { recursive: true });
  const named = (name: string) => ({ originalName: `${name}.txt`, resourceType: "document" });

  expect(await buildResourceIndexEntries(datastoreDir)).toEqual({
    [hashNameOf("carried")]: {
      ...named("carried"),
      ownerEventSequence: 5,
      sizeBytes: 7,
      firstSeenEventSequence: 2,
    },
    [hashNameOf("lost")]: {
      ...named("lost"),
      ownerEventSequence: 2,
      sizeBytes: 4,
      firstSeenEventSequence: 2,
    },
    [hashNameOf("loose")]: {
      ownerEventSequence: 3,
      sizeBytes: 5,
      originalName: hashNameOf("loose"),
      resourceType: "other",
      firstSeenEventSequence: 3,
    },
  });
});

it("is written when it is missing, and written anew when it is damaged", async () => {
  const { commit, datastoreDir, indexPath } = datastoreFolder();
  const ensure = () => ensureResourceIndex({ datastoreDir });
  expect(await ensure()).toEqual({ action: "bootstrapped", entryCount: 0, indexPath });
  // Taking the empty index away makes the next call build one from the folders, which by now hold
  // two files.
  rmSync(indexPath);
  commit(1, { letter: "added", bill: "added" });
  expect(await ensure()).toEqual({ action: "bootstrapped", entryCount: 2, indexPath });
  expect(await ensure()).toEqual({ action: "already-valid", entryCount: 2, indexPath });

  // Serves as the sound base from which the damaged variants below are made. Its keys stand in
  // alphabetical order because the index is saved as canonical JSON.
  const sound = readFileSync(indexPath, "utf8");
  expect(Object.keys(JSON.parse(sound))).toEqual([
    "datastoreGuid",
    "entries",
    "entriesHash",
    "entryCount",
    "generatedAt",
    "schemaVersion",
  ]);
  // Indentation changes the text but not the hash, which is taken over the canonical form of the
  // parsed entries.
  writeFileSync(indexPath, JSON.stringify(JSON.parse(sound), null, 2));
  expect(await ensure()).toMatchObject({ action: "already-valid" });

  // Replaces top-level fields only and leaves the claimed count and hash as they were, so they can
  // contradict the new entries.
  const change = (changes: object) => JSON.stringify({ ...JSON.parse(sound), ...changes });
  // The cases follow the order of the checks in `loadResourceIndex`. The third is wrong in two
  // ways and shows that the schema version is judged before the entries. Empty entries fail on the
  // count, 2 claimed against 0 found, whereas a size changed from 4 to 5 keeps the count and is
  // caught by the hash alone.
  for (const [damaged, reason] of [
    [sound.slice(0, -20), "parse"],
    ["[]", "parse"],
    [change({ schemaVersion: "2", entries: null }), "schema-version"],
    [change({ entries: null }), "parse"],
    [change({ entries: {} }), "entry-count"],
    [sound.replace('"sizeBytes":4', '"sizeBytes":5'), "entries-hash"],
  ] as const) {
    // Each round overwrites the index that the round before had rebuilt, so the cases don't build
    // on each other.
    writeFileSync(indexPath, damaged);
    expect(await ensure()).toEqual({ action: "rebuilt", reason, entryCount: 2, indexPath });
  }
  expect((await loadResourceIndex(indexPath)).datastoreGuid).toBe("mail");
});

it("is left alone while somebody else writes to the datastore", async () => {
  const { datastoreDir, indexPath } = datastoreFolder();
  const lock = await acquireDatastoreLock(datastoreDir, { importId: "import-1" });
  await expect(ensureResourceIndex({ datastoreDir })).rejects.toThrow("Datastore mail lock is held");
  await lock.release();
  // The refused call must not have left an index behind either.
  await expect(loadResourceIndex(indexPath)).rejects.toMatchObject({ code: "ENOENT" });
});

it("follows the files of a new event, and forgets none of the others", () => {
  const file = { sizeBytes: 1, originalName: "a.txt", resourceType: "document" };
  // "a" has already moved once, from event 1 to 2, so its two numbers differ and a mix-up of them
  // would show.
  const existingEntries: ResourceIndex["entries"] = {
    a: { ...file, ownerEventSequence: 2, firstSeenEventSequence: 1 },
    b: { ...file, ownerEventSequence: 2, firstSeenEventSequence: 2 },
  };
  const results = [
    { ...file, hashFilename: "a" },
    { ...file, hashFilename: "c" },
  ];
  // "a" goes to event 3 and keeps 1 as first seen, "b" is not among the results and stays at 2,
  // and "c" starts with 3 for both.
  expect(mergeIndexEntries({ existingEntries, results, newEventSequence: 3 })).toEqual({
    a: owned(3, 1),
    b: owned(2),
    c: owned(3),
  });
});
