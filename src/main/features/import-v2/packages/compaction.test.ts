/*
 * Runs compactions on a real datastore folder of three events and checks which files, manifest
 * claims and markers are left. pendingCompaction builds the start for each case, which may then
 * spoil a manifest, remove a file or kill a first pass. After that processPendingCompactions does
 * the work, and holds and manifestOf read the result from disk rather than from what the pass
 * reports.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { countPendingCompactionMarkers, writeCompactionMarker } from "./compaction-marker.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { readDatastoreEvents } from "./event-trace.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { processPendingCompactions } from "./process-pending-compactions.ts";
import { runResourceInvariants } from "./resource-invariants.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";
import { runDoomedWriter } from "./testing/run-doomed-writer.ts";

/** Event 3 has copies of what event 2 and event 1 still hold. */
async function pendingCompaction({ committed = true } = {}) {
  const folder = datastoreFolder();
  const { datastoreDir, commit } = folder;
  // Two of the texts are there to be spared: "old" lies only in event 1 and "other" only in event
  // 2, and the marker names neither, so both must outlive the compaction.
  commit(1, { revived: "added", old: "added" });
  commit(2, { kept: "added", other: "added" });
  commit(3, { kept: "unchanged", revived: "resurrect" });
  // This file is what makes event 3 count as committed; without it the marker is left waiting.
  if (committed) writeFileSync(join(datastoreDir, "events/3/metadata.json"), "{}");
  await ensureResourceIndex({ datastoreDir });
  await writeCompactionMarker(datastoreDir, {
    schemaVersion: "kestrune.compaction-pending.v1",
    eventSequence: 3,
    predecessorEventSequence: 2,
    unchangedHashes: [hashNameOf("kept")],
    resurrectEntries: [{ hash: hashNameOf("revived"), sourceEventSequence: 1 }],
    createdAt: "2026-01-01T00:00:00.000Z",
  });
  const manifestOf = (event: number) =>
    JSON.parse(readFileSync(join(datastoreDir, `events/${event}/resources/manifest.json`), "utf8"));
  const holds = (event: number, text: string) => existsSync(folder.pathOf(event, text));
  return { ...folder, manifestOf, holds };
}

const COMPLETED = [{ eventSequence: 3, outcome: "completed" }];

describe("the compaction of attachments", () => {
  it.each([
    FAULT_LABELS.COMPACTION_BEFORE_REWRITE,
    FAULT_LABELS.PREDECESSOR_MANIFEST_REWRITTEN,
    FAULT_LABELS.COMPACTION_AFTER_REWRITE,
    FAULT_LABELS.COMPACTION_BEFORE_DELETE,
  ])("leaves each file in one event, also when it was killed at %s", async (killAt) => {
    const { datastoreDir, holds, manifestOf } = await pendingCompaction();
    // The writer dies with its work half done: at the first label no manifest has been rewritten,
    // at the last two both have been, but no file is deleted yet.
    await runDoomedWriter("compact", datastoreDir, killAt);
    // It may also have been in the middle of a manifest.
    writeFileSync(join(datastoreDir, "events/1/resources/manifest.json.tmp.1.a"), "{");
    expect(await processPendingCompactions(datastoreDir)).toEqual(COMPLETED);
    // The marker is gone once a pass is complete, so a second call has nothing to do.
    expect(await processPendingCompactions(datastoreDir)).toEqual([]);

    expect([holds(2, "kept"), holds(1, "revived")]).toEqual([false, false]);
    expect([holds(3, "kept"), holds(3, "revived"), holds(2, "other"), holds(1, "old")]).not.toContain(false);
    // The rewrite keeps the manifest's date and turns only the claim on "kept" from added to
    // retained; "other" was in no list and stays as it was.
    expect(manifestOf(2)).toMatchObject({
      generatedAt: "2026-01-01T00:00:00.000Z",
      supersededBy: 3,
      resources: {
        [hashNameOf("kept")]: { materialization: "retained" },
        [hashNameOf("other")]: { materialization: "added" },
      },
    });
    expect(await runResourceInvariants(datastoreDir, { level: "deep" })).toMatchObject({ violations: [] });
  });

  it("waits for the commit of the event, which could still be undone", async () => {
    const { datastoreDir, holds } = await pendingCompaction({ committed: false });
    expect(await processPendingCompactions(datastoreDir)).toEqual([]);
    expect([holds(2, "kept"), holds(1, "revived")]).toEqual([true, true]);
    expect(await countPendingCompactionMarkers(datastoreDir)).toBe(1);
  });

  it("never deletes the last copy of a file", async () => {
    const { datastoreDir, holds, remove } = await pendingCompaction();
    // With these copies gone, event 3 holds neither content, so both lists shrink to nothing
    // before a manifest is touched. That is no error, hence the completed outcome.
    remove(3, "kept");
    remove(3, "revived");
    expect(await processPendingCompactions(datastoreDir)).toEqual(COMPLETED);
    expect([holds(2, "kept"), holds(1, "revived")]).toEqual([true, true]);
  });

  it("deletes nothing that a manifest still claims", async () => {
    const { datastoreDir, holds, commit, write } = await pendingCompaction();
    // Event 1 is already superseded, so its manifest stays as it is and goes on claiming "revived"
    // as added.
    commit(1, { revived: "added" }, { supersededBy: 2 });
    // A v1 manifest is not rewritten by the pass, which then deletes nothing of event 2 and
    // reports no error.
    write(
      2,
      "manifest.json",
      '{"schemaVersion":"kestrune.resource-manifest.v1","generatedAt":"","importId":"","resources":{}}',
    );
    expect(await processPendingCompactions(datastoreDir)).toEqual(COMPLETED);
    expect([holds(2, "kept"), holds(1, "revived")]).toEqual([true, true]);
  });

  it("is tried again after a failure, which the trace names", async () => {
    const { datastoreDir, holds, pathOf, remove, write } = await pendingCompaction();
    remove(2, "kept");
    // A folder in the file's place makes unlink fail with another code than ENOENT, which would
    // have passed as already deleted.
    mkdirSync(pathOf(2, "kept"));
    write(1, "manifest.json", "{");
    // Manifests are rewritten before files are deleted, so the error of event 1 stands before that
    // of event 2.
    expect(await processPendingCompactions(datastoreDir)).toEqual([
      {
        eventSequence: 3,
        outcome: "failed",
        errors: [
          expect.stringContaining("Failed to rewrite resurrect-source manifest for event 1: "),
          expect.stringContaining(`Failed to delete predecessor file ${hashNameOf("kept")} from event 2: `),
        ],
      },
    ]);
    expect(holds(1, "revived")).toBe(true);
    expect(await countPendingCompactionMarkers(datastoreDir)).toBe(1);
    expect((await readDatastoreEvents(datastoreDir)).at(-1)).toMatchObject({
      type: "unlink-failed",
      path: pathOf(2, "kept"),
      context: "compaction-predecessor",
    });
  });

  it("takes the oldest event first and leaves out markers that it can't read", async () => {
    const { datastoreDir } = await pendingCompaction();
    const text = readFileSync(join(datastoreDir, ".compaction-pending-3.json"), "utf8");
    // Sorted as text, 12 would come before 3 and 4; the events must go by number.
    for (const event of [12, 4]) {
      mkdirSync(join(datastoreDir, `events/${event}`));
      writeFileSync(join(datastoreDir, `events/${event}/metadata.json`), "{}");
      const marker = { ...JSON.parse(text), eventSequence: event };
      writeFileSync(join(datastoreDir, `.compaction-pending-${event}.json`), JSON.stringify(marker));
    }
    writeFileSync(join(datastoreDir, ".compaction-pending-7.json"), "{}");
    writeFileSync(join(datastoreDir, ".compaction-pending-x.json"), text);
    // Of the five marker files the count takes four, while only the three that can be read give an
    // outcome.
    expect(await countPendingCompactionMarkers(datastoreDir)).toBe(4);
    const outcomes = await processPendingCompactions(datastoreDir);
    expect(outcomes.map(({ eventSequence }) => eventSequence)).toEqual([3, 4, 12]);
  });
});
