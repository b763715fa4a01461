/*
 * Checks on the disk which snapshots and archives a prune removes, which it refuses, and how a
 * datastore recovers from an interrupted one. The tests build a datastore, change its files or add
 * events, run a prune, and compare both its result and the files that are left. For an
 * interruption a child process does the pruning and is killed after a named step; the
 * reconciliation then runs in this process on the same folder.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, rmSync, unlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { buildDatastoreReclaimReport } from "./reclaim-report.ts";
import { reconcilePendingPrunes } from "./reconcile-pending-prunes.ts";
import { reconcilePendingTailPrunes } from "./reconcile-pending-tail-prunes.ts";
import { previewPrune, previewTailPrune, pruneDatastore, pruneTail } from "./run-retention-task.ts";
import {
  ARCHIVED,
  createVerifiedDatastore,
  type PrunableDatastore,
  SNAPSHOT,
} from "./testing/prunable-datastore.ts";

/**
 * A new SharedArrayBuffer holds only zeros, and with that a run goes ahead. The other one carries
 * a 2 in its first Int32, which makes a run return at once with skippedStopped.
 */
const GO_ON = new SharedArrayBuffer(4);
const STOPPED = new SharedArrayBuffer(4);
new Int32Array(STOPPED)[0] = 2;

const prune = (datastore: PrunableDatastore) => pruneDatastore({ ...datastore.task, signal: GO_ON });

/**
 * Gives the numbers of the events that still have the file or folder, in ascending order. Names
 * are turned into numbers first, since as text "10" would come before "2". Only existence counts:
 * a snapshot that was cut short is listed too.
 */
function having(datastore: PrunableDatastore, name: "blocks.csv" | "data"): number[] {
  const events = join(datastore.datastoreDir, "events");
  const sequences = readdirSync(events)
    .map(Number)
    .sort((a, b) => a - b);
  return sequences.filter((sequence) => existsSync(join(events, String(sequence), name)));
}

function readMetadata(datastore: PrunableDatastore, sequence: number) {
  const path = join(datastore.datastoreDir, "events", String(sequence), "metadata.json");
  return JSON.parse(readFileSync(path, "utf8"));
}

const journals = ({ datastoreDir }: PrunableDatastore) =>
  readdirSync(datastoreDir).filter((name) => name.includes("pending"));

/**
 * Runs a prune in a process of its own, as a SIGKILL can't be caught and so leaves the files just
 * as they were after that step. The task travels as JSON, so it may hold only what survives that.
 */
async function killAfter(step: string, kind: "snapshots" | "tail", task: object): Promise<void> {
  const script = join(import.meta.dirname, "testing/doomed-prune.ts");
  const child = spawn(process.execPath, [script, kind, JSON.stringify(task), step], {
    env: { ...process.env, NODE_COMPILE_CACHE: join(tmpdir(), "node-compile-cache") },
    stdio: ["ignore", "ignore", "inherit"],
  });
  // A null exit code with the signal proves that the kill took place. A child that ended by
  // itself, because the step was never reached or it failed, would give a number instead.
  expect(await once(child, "exit")).toEqual([null, "SIGKILL"]);
}

it("removes the snapshots of all verified events but the newest, and nothing twice", async () => {
  const datastore = await createVerifiedDatastore(4);
  const bytes = SNAPSHOT.length;
  expect((await previewPrune(datastore.task)).totalReclaimBytes).toBe(3 * bytes);
  expect(await pruneDatastore({ ...datastore.task, signal: STOPPED })).toMatchObject({
    skippedStopped: true,
  });

  // The run goes from the newest candidate to the oldest. Event 4 is the newest and keeps its
  // snapshot, which leaves three to remove.
  expect(await prune(datastore)).toMatchObject({ prunedSequences: [3, 2, 1], reclaimedBytes: 3 * bytes });
  expect(having(datastore, "blocks.csv")).toEqual([4]);
  // A snapshot prune leaves the archives of the sources where they are.
  expect(having(datastore, "data")).toEqual([1, 2, 3, 4]);
  expect(readMetadata(datastore, 2)).toMatchObject({
    stats: { totalBlocks: 1 },
    pruned: { snapshotHash: "hash-2", reclaimedBytes: bytes },
  });
  expect(journals(datastore)).toEqual([]);
  expect(await prune(datastore)).toMatchObject({ ran: true, prunedSequences: [] });

  datastore.addEvent(5);
  const options = { manifestOnly: false, manifestOnlyOptIn: false };
  // With event 5 as the new tip and event 4 verified, 4 becomes prunable. The report lists the
  // newest first, so its five links stand for events 5 to 1.
  await datastore.verify([4]);
  expect(await buildDatastoreReclaimReport({ ...datastore, options })).toMatchObject({
    links: [{ status: "kept", refusalReason: "tip" }, { status: "prunable" }, {}, {}, { status: "pruned" }],
    prunableCount: 1,
    prunedCount: 3,
    reclaimedBytesToDate: 3 * bytes,
  });
});

describe("a snapshot stays", () => {
  it("when later changes aren't what they were, or the proof is missing", async () => {
    const datastore = await createVerifiedDatastore(5);
    // The changed file belongs to event 3, which comes after 1 and 2, so those two are refused.
    // Event 3 itself can go, because only the changes after it matter for its own proof.
    datastore.write(3, "blocks_diff.csv", "something else");
    const metadata = { ...readMetadata(datastore, 4), verification: undefined };
    datastore.write(4, "metadata.json", JSON.stringify(metadata));
    expect(await prune(datastore)).toMatchObject({
      prunedSequences: [3],
      refusedAtExecution: [
        { sequence: 4, reason: "no-recorded-hashes" },
        { sequence: 2, reason: "hash-drift" },
        { sequence: 1, reason: "hash-drift" },
      ],
    });
    expect(having(datastore, "blocks.csv")).toEqual([1, 2, 4, 5]);
  });

  it("when something has happened since the proof", async () => {
    const datastore = await createVerifiedDatastore(3);
    // No verification follows this event, so the proofs of events 1 and 2 no longer suffice and
    // the run removes nothing.
    datastore.addEvent(2_000);
    expect(await prune(datastore)).toMatchObject({ ran: true, prunedSequences: [] });
  });

  it("when all later ones are there only in part", async () => {
    const datastore = await createVerifiedDatastore(4);
    // The snapshot of event 4 is still there but no longer whole. Event 3 thereby has the newest
    // whole one and is refused, while 2 and 1 can still go.
    datastore.write(4, "blocks.csv", SNAPSHOT.slice(0, -3));
    expect(await prune(datastore)).toMatchObject({
      prunedSequences: [2, 1],
      refusedAtExecution: [{ sequence: 3, reason: "newest-snapshot" }],
    });
    expect(having(datastore, "blocks.csv")).toEqual([3, 4]);
  });

  it("when it is the newest that there is, even if that of the newest event is lost", async () => {
    const datastore = await createVerifiedDatastore(3);
    unlinkSync(join(datastore.datastoreDir, "events/3/blocks.csv"));
    expect(await prune(datastore)).toMatchObject({ prunedSequences: [1] });
    expect(having(datastore, "blocks.csv")).toEqual([2]);

    // An interrupted removal was decided upon when a later one was there.
    datastore.write(2, "metadata.json", JSON.stringify({ ...readMetadata(datastore, 2), pruned: {} }));
    const marker = { schemaVersion: "kestrune.prune-pending.v1", eventSequence: 2, startedAt: 1 };
    writeFileSync(join(datastore.datastoreDir, ".prune-pending-2.json"), JSON.stringify(marker));
    expect(await reconcilePendingPrunes(datastore.datastoreDir)).toMatchObject([{ outcome: "failed" }]);
    expect(having(datastore, "blocks.csv")).toEqual([2]);
  });
});

// The columns are the last step that was completed, the outcome of the recovery, and the events
// that have a snapshot afterwards. Event 2 is the first to be pruned of three. Until its metadata
// has the marker, the removal is abandoned; from then on it is completed. Once the journal is
// deleted, nothing is left to recover, hence no outcome.
it.each([
  ["writeJournal", "abandoned", [1, 2, 3]],
  ["writePrunedMarker", "rolled-forward", [1, 3]],
  ["unlinkSnapshot", "rolled-forward", [1, 3]],
  ["deleteJournal", undefined, [1, 3]],
] as const)("recovers from a kill after %s", { timeout: 30_000 }, async (step, outcome, snapshots) => {
  const datastore = await createVerifiedDatastore(3);
  await killAfter(step, "snapshots", datastore.task);
  const outcomes = await reconcilePendingPrunes(datastore.datastoreDir);
  expect(outcomes).toEqual(outcome ? [{ eventSequence: 2, outcome }] : []);
  expect(having(datastore, "blocks.csv")).toEqual(snapshots);
  expect("pruned" in readMetadata(datastore, 2)).toBe(outcome !== "abandoned");
  expect(journals(datastore)).toEqual([]);
  // A later run must end in the same state whatever the step was: it takes up event 1, which the
  // killed run never reached, and event 2 where that was abandoned.
  await prune(datastore);
  expect(having(datastore, "blocks.csv")).toEqual([3]);
});

it("leaves a damaged journal alone", async () => {
  const datastore = await createVerifiedDatastore(3);
  writeFileSync(join(datastore.datastoreDir, ".prune-pending-1.json"), '{"schemaVersion":"other"}');
  // A journal with an unknown schemaVersion is neither reported nor deleted, and no snapshot is
  // touched on its account.
  expect(await reconcilePendingPrunes(datastore.datastoreDir)).toEqual([]);
  expect(journals(datastore)).toHaveLength(1);
});

describe("a rewind that becomes permanent", () => {
  /** Events 3 and 4 were undone by event 5. */
  async function rewound() {
    const datastore = await createVerifiedDatastore(4);
    datastore.addEvent(5, { target_sequence: 2, source_tip_sequence: 4 });
    // Event 4 is left out on purpose of the checks below: without a proof its snapshot stays,
    // though its archive goes.
    await datastore.verify([1, 2, 3]);
    const task = { ...datastore.task, requestedRewindTipSequence: 5, rewindDurable: true };
    return { datastore, task };
  }

  it("gives up the archives of what was undone, and the snapshots that are proven", async () => {
    const { datastore, task } = await rewound();
    const preview = await previewTailPrune(task);
    // One snapshot, that of event 3, and the archives of events 3 and 4.
    const totalReclaimBytes = SNAPSHOT.length + 2 * ARCHIVED.length;
    expect(preview).toMatchObject({ prunable: true, targetSequence: 2, totalReclaimBytes });
    expect(await pruneTail(task)).toMatchObject({
      events: [
        { sequence: 3, snapshotPruned: true, dataArchivePruned: true },
        { sequence: 4, snapshotPruned: false, dataArchivePruned: true },
      ],
      totalReclaimedBytes: totalReclaimBytes,
    });
    expect(having(datastore, "blocks.csv")).toEqual([1, 2, 4, 5]);
    expect(having(datastore, "data")).toEqual([1, 2, 5]);
    expect(await pruneTail(task)).toEqual({ events: [], totalReclaimedBytes: 0 });
  });

  it("leaves all copies as long as one is gone of what the source has now", async () => {
    const { datastore, task } = await rewound();
    // Event 2 is the target of the rewind, so its archive belongs to the present state of the
    // source. With that lost, the archives of 3 and 4 stay, but the proven snapshot of 3 is
    // removed all the same.
    rmSync(join(datastore.datastoreDir, "events/2/data"), { recursive: true });
    await pruneTail(task);
    expect(having(datastore, "data")).toEqual([1, 3, 4, 5]);
    expect(having(datastore, "blocks.csv")).toEqual([1, 2, 4, 5]);
  });

  it("knows what is taken back after a way back was undone, but not after several", async () => {
    const { datastore, task } = await rewound();
    const goBack = (sequence: number, target_sequence: number) =>
      datastore.addEvent(sequence, { target_sequence, source_tip_sequence: sequence - 1 });
    // Gives either the reason of a refusal or the numbers of the undone events, so that one
    // expectation can compare both.
    const undoneBy = async (requestedRewindTipSequence: number) => {
      const { events, refusal } = await previewTailPrune({ ...task, requestedRewindTipSequence });
      return refusal ?? events.map(({ sequence }) => sequence);
    };
    goBack(6, 4);
    goBack(7, 2);
    // Event 6 brought 3 and 4 back, and event 7 returns to 2. So everything from 3 to 6 is undone,
    // the two earlier rewinds included.
    expect(await undoneBy(7)).toEqual([3, 4, 5, 6]);
    goBack(8, 6);
    datastore.addEvent(9);
    datastore.addEvent(10);
    goBack(11, 9);
    // Event 8 goes back to 6 and thereby undoes 7. After 9 and 10 were added, event 11 returns to
    // 9, which takes back 10 alone.
    expect(await undoneBy(11)).toEqual([10]);
    datastore.addEvent(12);
    goBack(13, 11);
    expect(await undoneBy(13)).toBe("multiple-rewinds");
  });

  it.each([
    ["another rewind is meant", { requestedRewindTipSequence: 4 }, "rewind-changed"],
    ["one is half done", { rewindDurable: false }, "rewind-not-durable"],
  ])("is refused when %s", async (_, request, refusal) => {
    const { datastore, task } = await rewound();
    expect(await pruneTail({ ...task, ...request })).toEqual({ refusal });
    expect(having(datastore, "data")).toEqual([1, 2, 3, 4, 5]);
  });

  // The last two columns are the events that have a snapshot and those that have an archive after
  // the recovery. Unlike a snapshot prune, this one begins with the oldest event, so the kill
  // always hits event 3. Snapshot and archive have markers of their own: a kill before the archive
  // is marked leaves it in place, although the snapshot is rolled forward.
  it.each([
    ["writeJournal", "abandoned", [1, 2, 3, 4, 5], [1, 2, 3, 4, 5]],
    ["writeSnapshotMarker", "rolled-forward", [1, 2, 4, 5], [1, 2, 3, 4, 5]],
    ["unlinkSnapshot", "rolled-forward", [1, 2, 4, 5], [1, 2, 3, 4, 5]],
    ["writeDataArchiveMarker", "rolled-forward", [1, 2, 4, 5], [1, 2, 4, 5]],
    ["reclaimDataArchive", "rolled-forward", [1, 2, 4, 5], [1, 2, 4, 5]],
  ] as const)(
    "recovers from a kill after %s",
    { timeout: 30_000 },
    async (step, outcome, snapshots, archives) => {
      const { datastore, task } = await rewound();
      await killAfter(step, "tail", task);
      expect(await reconcilePendingTailPrunes(datastore.datastoreDir)).toEqual([
        { eventSequence: 3, outcome },
      ]);
      expect(having(datastore, "blocks.csv")).toEqual(snapshots);
      expect(having(datastore, "data")).toEqual(archives);
      expect(journals(datastore)).toEqual([]);
      // The next run removes what the recovery left: the archive of event 4 in each case, and that
      // of event 3 where it wasn't marked yet.
      await pruneTail(task);
      expect(having(datastore, "data")).toEqual([1, 2, 5]);
    },
  );
});
