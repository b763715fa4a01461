/*
 * Tests chain verification on histories that are built by importing blocks and then damaged in
 * their files. Events count from 1, results come oldest first, and the newest event has none, so a
 * history of four events gives three results. The arrays given to `toMatchObject` check that
 * number too.
 */
import { appendFileSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { BlockHistory, createRandomHistory, noteBlocks } from "./testing/block-history.ts";

OTelLoggerFactory.setLogLevel("error");

/**
 * The snapshot equals the state rebuilt from the later events, so it may go.
 */
const PROVEN = { verdict: "v2-invertibility", verified: true, prunableEligible: true };
const UNPROVEN = { verdict: null, verified: false, prunableEligible: false };

/** Each state has a changed block, and one more than the state before. */
async function createHistory(states: number): Promise<BlockHistory> {
  const history = await BlockHistory.create();
  for (let state = 1; state <= states; state += 1) await history.import(noteBlocks(state));
  return history;
}

function fileOf({ datastoreDir }: BlockHistory, event: number, name = "blocks.csv"): string {
  return join(datastoreDir, "events", String(event), name);
}

function edit(path: string, change: (text: string) => string): void {
  writeFileSync(path, change(readFileSync(path, "utf8")));
}

it.each([1, 2, 3, 4])("verifies whatever a datastore went through (history %i)", async (seed) => {
  const history = await createRandomHistory(seed, 7);
  const { summary } = await history.verifyChain();
  expect(summary).toMatchObject({ failed: 0, legacyCount: 0 });
  expect(summary.verified).toBeGreaterThan(0);
  // The first run's verdicts still hold, so the second has nothing to tell.
  expect((await history.verifyChain({ onlyUnverified: true })).results).toEqual([]);
});

it("notices snapshots that differ from what the later events tell, and says so until there is a new event", async () => {
  const history = await createHistory(4);
  // Only the snapshot of event 2 changes, not a diff. Event 1 still passes, because its state
  // isn't rebuilt from that file.
  edit(fileOf(history, 2), (text) => text.replace(",Draft,", ",Draught,"));
  const error = "v2 reconstruction mismatch — snapshot not byte-equal";
  const verify = async () => (await history.verifyChain({ onlyUnverified: true })).results;
  expect(await verify()).toMatchObject([PROVEN, { ...UNPROVEN, sequence: 2, error }, PROVEN]);
  // The file is right again, but with the same newest event the noted failure is repeated without
  // another check. Events 1 and 3 are left out as verified.
  edit(fileOf(history, 2), (text) => text.replace(",Draught,", ",Draft,"));
  expect(await verify()).toMatchObject([{ sequence: 2, error }]);

  // With event 5 as the newest, the old failure and the old verdicts no longer count, and event 4
  // gets its first result.
  await history.import(noteBlocks(5));
  expect(await verify()).toMatchObject([PROVEN, PROVEN, PROVEN, PROVEN]);
});

it("relies on earlier proofs only as long as the files are the same", async () => {
  const history = await createHistory(4);
  await history.verifyChain();
  await history.import(noteBlocks(5));
  edit(fileOf(history, 1), (text) => text.replace(",Draft,", ",Draught,"));
  const { results } = await history.verifyChain({ onlyUnverified: true });
  expect(results).toMatchObject([{ sequence: 1, ...UNPROVEN }, PROVEN, PROVEN, PROVEN]);
  const { verification } = JSON.parse(readFileSync(fileOf(history, 2, "metadata.json"), "utf8"));
  // From state 5, state 2 is reached by undoing events 5, 4 and 3, so its proof names these three
  // diffs.
  expect(verification.verifiedDiffHashes).toMatchObject([{ sequence: 3 }, { sequence: 4 }, { sequence: 5 }]);

  // State 2 needs the diff of event 3, and state 1 needs it too, besides having an altered
  // snapshot. State 3 needs only the diffs of 4 and 5.
  appendFileSync(fileOf(history, 3, "blocks_diff.csv"), "damage");
  expect((await history.verifyChain()).results).toMatchObject([UNPROVEN, UNPROVEN, PROVEN, PROVEN]);
});

it("only reads the snapshots before changes of the first form, which can't be undone", async () => {
  const history = await createHistory(4);
  // Without its leading `#` line the diff of event 3 counts as the first form. States 1 and 2 lie
  // before it and get the weaker verdict, which keeps their snapshots; state 3 needs only the diff
  // of 4.
  edit(fileOf(history, 3, "blocks_diff.csv"), (text) => text.replace(/^#.*\n/, ""));
  const legacy = { verdict: "legacy-consistency", verified: true, prunableEligible: false };
  expect((await history.verifyChain()).results).toMatchObject([legacy, legacy, PROVEN]);
});

it("verifies what it can when a package is lost or pruned", async () => {
  const history = await createHistory(6);
  // States 1 and 2 can't be reached without this diff. State 3 can, by undoing 6, 5 and 4,
  // although the snapshots of 4 and 5 are gone.
  rmSync(fileOf(history, 3, "blocks_diff.csv"));
  rmSync(fileOf(history, 4));
  rmSync(fileOf(history, 5));
  const { results, summary } = await history.verifyChain(
    {},
    { isPruned: async (event) => event > 3, revalidatePrunedSpan: async (event) => event !== 4 },
  );
  const drift = "pruned link surviving span drifted — no longer reconstructible";
  expect(results).toMatchObject([
    { ...UNPROVEN, isInitial: true, error: expect.stringContaining("Chain hole") },
    { ...UNPROVEN, isInitial: false, error: expect.stringContaining("Chain hole") },
    PROVEN,
    { ...UNPROVEN, pruned: true, error: drift },
    { ...PROVEN, prunableEligible: false, pruned: true },
  ]);
  // Events 3 and 5 are verified; 1, 2 and 4 failed. Only 3 is prunable, as 5 is pruned already,
  // and the failed 4 still counts as pruned.
  expect(summary).toEqual({
    scanned: 5,
    verified: 2,
    v2Count: 2,
    legacyCount: 0,
    failed: 3,
    prunableCount: 1,
    prunedCount: 2,
  });
});

it("stamps no event that the vault doesn't know", async () => {
  const history = await createHistory(2);
  const { vaultDb } = history.options;
  // Handed in because the vault's rows are deleted below. Event 2 is the newest, so only event 1
  // is verified.
  const listChain = () => ({
    rows: [2, 1].map((eventSequence) => ({
      eventSequence,
      eventType: "update",
      hasPackage: true,
      previousSequence: null,
      verified: false,
      verdictFresh: false,
    })) as never,
    hasMore: false,
  });
  vaultDb.run("DELETE FROM event_import");
  const { results } = await history.verifyChain({}, { listChain });
  expect(results).toMatchObject([{ ...UNPROVEN, error: expect.stringContaining("no typed event row owns") }]);
  expect(readFileSync(fileOf(history, 1, "metadata.json"), "utf8")).not.toContain("verification");
});
