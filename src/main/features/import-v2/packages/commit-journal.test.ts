/*
 * Checks that interrupted commits and merges end in a consistent datastore. Some tests let a
 * separate writer die at a named fault point, others build the leftovers by hand: a marker, event
 * folders, files moved from one event to another. Then they call reconcileDatastoreCommitJournals
 * and look at the outcome, the event folders, the manifests and the remaining markers. The last
 * test covers updateCommitPhase alone, with markers it must refuse to move.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { readAllCommitMarkers, updateCommitPhase, writeCommitMarker } from "./commit-journal.ts";
import { reconcileDatastoreCommitJournals } from "./commit-journal-reconcile.ts";
import type { CommitMarker } from "./commit-marker.ts";
import { acquireDatastoreLock, inspectDatastoreLock } from "./datastore-write-lock.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { readDatastoreEvents } from "./event-trace.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { loadResourceIndex } from "./resource-index.ts";
import { runResourceInvariants } from "./resource-invariants.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";
import { runDoomedWriter } from "./testing/run-doomed-writer.ts";

/**
 * Stands for event 2 following event 1, stopped at "starting". It has no writeModel, so
 * reconciling treats the commit as one that moved files; a test overrides just the fields it is
 * about.
 */
function marker(changes: Partial<CommitMarker> = {}): CommitMarker {
  return {
    schemaVersion: "kestrune.commit-journal.v1",
    importId: "import-2",
    newEventSequence: 2,
    predecessorEventSequence: 1,
    resurrectSourceEventSequences: [],
    phase: "starting",
    startedAt: "2026-01-01T00:00:00.000Z",
    ...changes,
  };
}

/**
 * Gives the file names an event's manifest lists, whether or not the files themselves are there.
 */
const namesOf = (datastoreDir: string, event: number) =>
  Object.keys(
    JSON.parse(readFileSync(join(datastoreDir, `events/${event}/resources/manifest.json`), "utf8")).resources,
  );

describe("an interrupted commit", () => {
  // The first two phases precede the new manifest and are undone, the last two are carried
  // through. "predecessor-rewritten" has no fault point in the journal, so the writer can't be
  // killed there.
  it.each([
    [FAULT_LABELS.PHASE_STARTING_MARKER_WRITTEN, "starting", "rolled-back"],
    [FAULT_LABELS.PHASE_RESOURCES_WRITTEN_MARKER, "resources-written", "rolled-back"],
    [FAULT_LABELS.PHASE_NEW_MANIFEST_MARKER, "new-manifest-written", "completed"],
    [FAULT_LABELS.PHASE_INDEX_WRITTEN_MARKER, "index-written", "completed"],
  ])("killed at %s was %s, and is %s", async (killAt, phaseAtCrash, outcome) => {
    const { datastoreDir, commit, pathOf, indexPath } = datastoreFolder();
    commit(1, { kept: "added" });
    await ensureResourceIndex({ datastoreDir });
    await runDoomedWriter("commit", datastoreDir, killAt);

    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toEqual([
      { importId: "doomed", phaseAtCrash, outcome },
    ]);
    // The first call deleted the marker, so a second one finds nothing to settle.
    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toEqual([]);
    expect(await runResourceInvariants(datastoreDir, { level: "deep" })).toMatchObject({ violations: [] });
    // Serves as both owner and folder count: a completed commit leaves events 1 and 2 with "kept"
    // owned by 2, an undone one leaves event 1 alone as owner.
    const owner = outcome === "completed" ? 2 : 1;
    expect((await loadResourceIndex(indexPath)).entries[hashNameOf("kept")]).toMatchObject({
      ownerEventSequence: owner,
    });
    expect(readdirSync(join(datastoreDir, "events"))).toHaveLength(owner);
    expect(existsSync(pathOf(1, "kept"))).toBe(true);
  });

  it("waits while somebody else writes, and costs nothing where there is none", async () => {
    const { datastoreDir } = datastoreFolder();
    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toEqual([]);
    // A run that finds nothing adds no entry to the datastore's event trace either.
    expect(await readDatastoreEvents(datastoreDir)).toEqual([]);

    await writeCommitMarker(datastoreDir, marker());
    // While this lock is held, reconciling must leave the marker in place; the same marker is then
    // rolled back once the lock is released.
    const lock = await acquireDatastoreLock(datastoreDir, { importId: "import-2" });
    const outcome = { importId: "import-2", phaseAtCrash: "starting" };
    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toEqual([
      { ...outcome, outcome: "deferred" },
    ]);
    await lock.release();
    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toEqual([
      { ...outcome, outcome: "rolled-back" },
    ]);
  });

  it("never takes a committed event with it that has got its number since", async () => {
    const { datastoreDir, commit, pathOf } = datastoreFolder();
    commit(2, { good: "added" });
    // Makes event 2 count as committed, so the rollback stops before it removes the folder. The
    // stale marker goes all the same.
    writeFileSync(join(datastoreDir, "events/2/metadata.json"), "{}");
    await writeCommitMarker(datastoreDir, marker({ phase: "resources-written" }));
    await reconcileDatastoreCommitJournals(datastoreDir);
    expect(existsSync(pathOf(2, "good"))).toBe(true);
    expect(await readAllCommitMarkers(datastoreDir)).toEqual([]);
  });

  it("leaves markers alone that it can't read", async () => {
    const { datastoreDir } = datastoreFolder();
    // Three ways to be unreadable: an object without the needed fields, a list around a valid
    // marker, and a folder that can't be read as a file.
    writeFileSync(join(datastoreDir, ".import-commit-a.json"), "{}");
    writeFileSync(join(datastoreDir, ".import-commit-b.json"), JSON.stringify([marker()]));
    mkdirSync(join(datastoreDir, ".import-commit-c.json"));
    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toEqual([]);
    // Still the same three entries: the unreadable ones aren't deleted, and with no marker found
    // the call ends before it takes a lock.
    expect(readdirSync(datastoreDir)).toHaveLength(3);
  });
});

describe("an interrupted commit that moved files out of earlier events", () => {
  // The second crash falls within the reconciling itself, so finishing a commit has to work again
  // from a half-finished state.
  it.each([FAULT_LABELS.RECONCILE_BEFORE_REWRITE, FAULT_LABELS.RECONCILE_AFTER_REWRITE])(
    "is completed, also after a second crash at %s",
    async (killAt) => {
      const { datastoreDir, commit, remove } = datastoreFolder();
      commit(1, { revived: "added", old: "added" });
      commit(2, { moved: "added", other: "added" });
      const lost = { originalName: "", resourceType: "", sizeBytes: 1 };
      const counts = { addedCount: 0, unchangedCount: 1, resurrectCount: 1, repairedCount: 0, lostCount: 1 };
      const changeSet = {
        ...counts,
        lost: [{ ...lost, hashFilename: hashNameOf("revived"), resurrectedAt: 3 }],
      };
      // Event 3 takes "moved" over from its predecessor 2 and brings "revived" back from the older
      // event 1.
      commit(3, { moved: "unchanged", revived: "resurrect" }, { changeSet });
      // Takes both files out of their old events, as a commit that moves files would have done by
      // this phase.
      remove(2, "moved");
      remove(1, "revived");
      const sequences = {
        newEventSequence: 3,
        predecessorEventSequence: 2,
        resurrectSourceEventSequences: [1],
      };
      await writeCommitMarker(datastoreDir, marker({ ...sequences, phase: "new-manifest-written" }));

      await runDoomedWriter("reconcile", datastoreDir, killAt);
      // The doomed run died before it could delete the marker, so this one starts from
      // "new-manifest-written" once more.
      expect(await reconcileDatastoreCommitJournals(datastoreDir)).toMatchObject([{ outcome: "completed" }]);
      // Events 1 and 2 must no longer list what event 3 took: "revived" goes from the first and
      // "moved" from the second, while "old" and "other" stay.
      expect(namesOf(datastoreDir, 1)).toEqual([hashNameOf("old")]);
      expect(namesOf(datastoreDir, 2)).toEqual([hashNameOf("other")]);
      expect(await runResourceInvariants(datastoreDir, { level: "deep" })).toMatchObject({ violations: [] });
    },
  );

  it("gives them back before it is undone", async () => {
    const { datastoreDir, commit, pathOf, store } = datastoreFolder();
    commit(1, { moved: "added", kept: "added", elsewhere: "retained" });
    // Neither file is to end up in event 1: "new" came with the undone commit, and "elsewhere" is
    // merely retained there.
    store(2, "new", "elsewhere");
    // Now event 2 has the only copy of "moved". Were its folder removed first, the content checked
    // below would be gone.
    renameSync(pathOf(1, "moved"), pathOf(2, "moved"));
    await writeCommitMarker(datastoreDir, marker());
    expect(await reconcileDatastoreCommitJournals(datastoreDir)).toMatchObject([{ outcome: "rolled-back" }]);
    expect(readdirSync(join(datastoreDir, "events"))).toEqual(["1"]);
    expect(readFileSync(pathOf(1, "moved"), "utf8")).toBe("moved");
    expect(existsSync(pathOf(1, "elsewhere"))).toBe(false);
  });

  // The manifest is absent, then lacks the required fields, then is well formed but of schema v1.
  // Each case has its own detail text.
  it.each([
    [undefined, "new-manifest-written phase but N+1 manifest unreadable at "],
    ["{}", "N+1 manifest failed schema validation: "],
    [
      '{"schemaVersion":"kestrune.resource-manifest.v1","generatedAt":"","importId":"","resources":{}}',
      "N+1 manifest is not v2 (schemaVersion=kestrune.resource-manifest.v1)",
    ],
  ])("closes the datastore when the new event's manifest is %s", async (manifest, detail) => {
    const { datastoreDir, write } = datastoreFolder();
    if (manifest) write(2, "manifest.json", manifest);
    const interrupted = marker({ phase: "new-manifest-written" });
    await writeCommitMarker(datastoreDir, interrupted);
    await expect(reconcileDatastoreCommitJournals(datastoreDir)).rejects.toMatchObject({
      name: "ReconciliationCorruptionError",
      detail: expect.stringContaining(detail),
      marker: interrupted,
    });
    // The error leaves the loop before the marker is deleted, so the next run meets the same
    // marker, while the lock is released nonetheless.
    expect(await readAllCommitMarkers(datastoreDir)).toEqual([interrupted]);
    expect(await inspectDatastoreLock(datastoreDir)).toMatchObject({ present: false });
  });
});

it("brings back the attachments of an event whose package was being completed", async () => {
  const { datastoreDir, commit, pathOf } = datastoreFolder();
  commit(1, { a: "added" });
  commit(2, { b: "added" });
  const events = join(datastoreDir, "events");
  // A half-written file of the new package; the event's attachments wait next to it in the folder
  // renamed to "2.merge-tmp".
  writeFileSync(join(events, "2/blocks.csv"), "cut sho");
  renameSync(join(events, "2"), join(events, "2.merge-tmp"));

  const lock = await acquireDatastoreLock(datastoreDir, { importId: "import-2" });
  // No commit marker exists here, so the deferral comes from the renamed folder alone.
  expect(await reconcileDatastoreCommitJournals(datastoreDir)).toMatchObject([{ outcome: "deferred" }]);
  expect(readdirSync(events)).toEqual(["1", "2.merge-tmp"]);
  await lock.release();
  await reconcileDatastoreCommitJournals(datastoreDir);
  expect(readdirSync(events)).toEqual(["1", "2"]);
  // The cut-off file went with the partial package, and the attachments are back under the event's
  // own number.
  expect(readdirSync(join(events, "2"))).toEqual(["resources"]);
  expect(existsSync(pathOf(2, "b"))).toBe(true);
});

// Three refusals in turn: no marker file, one that doesn't parse as a marker, and one whose
// content names import-3 although its file name says import-2.
it("moves only the marker of the import that asks", async () => {
  const folder = tempFolder();
  await expect(updateCommitPhase(folder, "import-2", "index-written")).rejects.toMatchObject({
    code: "ENOENT",
  });
  const path = join(folder, ".import-commit-import-2.json");
  writeFileSync(path, "{}");
  await expect(updateCommitPhase(folder, "import-2", "index-written")).rejects.toThrow(
    `updateCommitPhase: marker for importId=import-2 is missing or invalid at ${path}`,
  );
  writeFileSync(path, JSON.stringify(marker({ importId: "import-3" })));
  await expect(updateCommitPhase(folder, "import-2", "index-written")).rejects.toThrow(
    "updateCommitPhase: marker importId mismatch (expected=import-2 got=import-3)",
  );
});
