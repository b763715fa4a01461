import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { randomFrom } from "../../../../libs/testing/random-from.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { parseCsvSync, stringifyCsvSync } from "../../shared/csv.ts";
import { BlockStateReconstructionError } from "./reconstruction-errors.ts";
import { BlockHistory, createRandomHistory, noteBlocks, randomBlocks } from "./testing/block-history.ts";

OTelLoggerFactory.setLogLevel("error");

async function createHistory(...states: readonly (readonly PluginBlockOutput[])[]): Promise<BlockHistory> {
  const history = await BlockHistory.create();
  for (const blocks of states) await history.import(blocks);
  return history;
}

it.each([1, 2, 3, 4, 5, 6])("gives back every state that a datastore went through (%i)", async (seed) => {
  const history = await createRandomHistory(seed, 7);
  for (const [sequence, state] of history.states) expect(await history.rebuild(sequence)).toEqual(state);
});

it.each([1, 2, 3])("lets a datastore become exactly what it was (%i)", async (seed) => {
  const pick = randomFrom(seed);
  const history = await createHistory(...[1, 2, 3].map(() => randomBlocks(pick)));
  for (const target of [1, 2, 3]) {
    await history.rewind(target);
    expect(history.states.get(target + 3)).toEqual(history.states.get(target));
  }
  for (const [sequence, state] of history.states) expect(await history.rebuild(sequence)).toEqual(state);
});

it.each<[string, readonly string[]]>([
  ["oldest", ["1"]],
  ["newest", ["4"]],
  ["newest but for its changes", ["4/blocks.csv"]],
  ["newest, and a snapshot before it", ["3/blocks.csv", "4"]],
])("finds the way to earlier states when the %s package is lost", async (_, lost) => {
  const history = await createHistory(...[3, 1, 2, 4].map(noteBlocks));
  for (const path of lost) rmSync(join(history.datastoreDir, "events", path), { recursive: true });
  const expectStates = async (sequences: readonly number[]) => {
    for (const sequence of sequences) {
      expect(await history.rebuild(sequence)).toEqual(history.states.get(sequence));
    }
  };
  await expectStates([1, 2]);
  await history.import(noteBlocks(5));
  await expectStates([1, 2, 5]);
  const { results } = await history.verifyChain();
  expect(results.find(({ sequence }) => sequence === 2)).toMatchObject({ verdict: "v2-invertibility" });
});

/** As a damaged drive leaves a file. */
function breakOff(path: string, share: number): void {
  if (existsSync(path)) truncateSync(path, Math.floor(statSync(path).size * share));
}

it.each([0.99, 0.5, 0.1])("counts a snapshot as lost of which only a part is left (%d)", async (share) => {
  const history = await createHistory(...[20, 3, 19, 18].map(noteBlocks));
  for (const lost of [4, 3]) {
    breakOff(join(history.datastoreDir, `events/${lost}/blocks.csv`), share);
    for (const [sequence, state] of history.states) expect(await history.rebuild(sequence)).toEqual(state);
  }
  const { results } = await history.verifyChain();
  expect(results.map(({ verified }) => verified)).toEqual([true, true, false]);
});

it.each([1, 2, 3, 4])("gives a true state or none when files are lost now and then (%i)", async (seed) => {
  const pick = randomFrom(seed);
  const history = await createRandomHistory(seed, 3);
  for (let loss = 0; loss < 3; loss += 1) {
    const lost = pick(["", "blocks.csv", "blocks_diff.csv"]);
    const folder = join(history.datastoreDir, "events", String(pick([...history.states.keys()])));
    if (pick([true, false])) breakOff(join(folder, "blocks.csv"), 0.8);
    else rmSync(join(folder, lost), { recursive: true, force: true });
    await history.import(randomBlocks(pick));
  }
  let rebuilt = 0;
  for (const [sequence, state] of history.states) {
    const found = await history.rebuild(sequence).catch((error) => {
      expect(error).toBeInstanceOf(BlockStateReconstructionError);
    });
    if (!found) continue;
    expect(found).toEqual(state);
    rebuilt += 1;
  }
  expect(rebuilt).toBeGreaterThan(2);
});

it("passes over the number of an import that has failed", async () => {
  const history = await createHistory(noteBlocks(1));
  mkdirSync(join(history.datastoreDir, "events/2/resources"), { recursive: true });
  await history.import(noteBlocks(2));
  expect([...history.states.keys()]).toEqual([1, 3]);
  expect(await history.rebuild(1)).toEqual(history.states.get(1));
});

it("takes the newest state from the vault when its snapshot is gone, also that of one tree only", async () => {
  const page = noteBlocks(3).map((block, index) => (index === 1 ? { ...block, container: "note-0" } : block));
  const history = await createHistory(noteBlocks(1), page);
  rmSync(join(history.datastoreDir, "events/2/blocks.csv"));
  expect(await history.rebuild(2)).toEqual(history.states.get(2));
  expect(await history.rebuild(1)).toEqual(history.states.get(1));
  const { _id: rootId } = history.options.vaultDb.get<{ _id: number }>(
    "SELECT _id FROM block WHERE source_uid = 'note-0'",
  )!;
  const tree = await history.reconstruct(2, { regionScope: { rootId } });
  const uids = tree.all("SELECT source_uid FROM new_state");
  expect(uids).toEqual([{ source_uid: "note-0" }, { source_uid: "note-1" }]);
});

it("knows from the vault what older packages don't tell of a block", async () => {
  const [folder, contact] = noteBlocks(2);
  const history = await createHistory(
    [folder!, { ...contact!, container: "note-0" }],
    [{ ...folder!, is_entry: false, content: "Contacts" }],
  );
  await history.import([folder!, { ...contact!, container: "note-0" }]);
  for (const path of ["events/3/blocks.csv", "events/2/blocks_diff.csv"]) {
    const file = join(history.datastoreDir, path);
    const [comment = ""] = /^#.*\n/.exec(readFileSync(file, "utf8")) ?? [];
    const rows = parseCsvSync(readFileSync(file, "utf8").slice(comment.length));
    const columns = Object.keys(rows[0]!).filter((column) => !column.startsWith("is_"));
    writeFileSync(file, comment + stringifyCsvSync(rows, columns));
  }
  expect(await history.rebuild(3)).toEqual(history.states.get(3));
  expect(await history.rebuild(1)).toEqual(history.states.get(1));
});

it("refuses what can't be reached, and leaves nothing behind", async () => {
  const history = await createHistory(noteBlocks(1), noteBlocks(2), noteBlocks(3));
  const { datastoreGuid } = history;
  const name = "BlockStateReconstructionError";
  await expect(history.rebuild(0)).rejects.toMatchObject({
    name,
    message: `targetSequence 0 is invalid (must be >= 1) for datastore '${datastoreGuid}'.`,
  });
  await expect(history.rebuild(4)).rejects.toMatchObject({
    name,
    message: `targetSequence 4 exceeds tip 3 for datastore '${datastoreGuid}'.`,
  });
  await expect(history.reconstruct(1, { datastoreGuid: "?" })).rejects.toMatchObject({
    name,
    message: "No reconstructable tip for datastore '?': no event with an on-disk package.",
  });
  rmSync(join(history.datastoreDir, "events/2"), { recursive: true });
  await expect(history.rebuild(1)).rejects.toMatchObject({
    name,
    message: expect.stringContaining("for event 2 (diff package not found: event-not-found)"),
  });
  await expect(
    history.reconstruct(2, { signal: AbortSignal.abort(new Error("The application is closing")) }),
  ).rejects.toThrow("The application is closing");
  expect(readdirSync(join(history.vault.folder, "temporary"))).toEqual([]);
});
