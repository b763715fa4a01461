/*
 * Runs whole scans over made-up files and checks what is parsed, emitted, removed and counted. The
 * stores share one database in memory for the length of a test, so each scan starts from what the
 * ones before it recorded, and the order of the calls within a test matters. Files are given as a
 * map from path to text; leaving a path out of the next scan is how a file disappears.
 */
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { CancellationToken } from "../../../framework/cancellation-token.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";
import { toHashedTempDbBlock } from "../blocks/local-ai-blocks.ts";
import { buildLocalAiRemovedContainerSourceUid } from "../blocks/source-uids.ts";
import { LocalAiBlockSkeletonStore } from "./block-skeleton-store.ts";
import { type LocalAiScanOptions, runLocalAiIncrementalScan } from "./incremental-scan.ts";
import { LocalAiSourceInventoryStore } from "./source-inventory-store.ts";
import { LocalAiSyncCheckpointStore } from "./sync-checkpoint-store.ts";

const GUID = "datastore";

/**
 * Content and uid are the same and the dates are fixed, so equal text gives an equal block in
 * every scan.
 */
const block = (uid: string, container: string | null = "home"): TempDbBlock =>
  toHashedTempDbBlock({
    source_uid: uid,
    content: uid,
    ctime: new Date(0),
    mtime: new Date(0),
    container,
    sequence: 0,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
  });

/** Files by their path with their text, each of which becomes a root and a child. "!" can't be parsed to the end. */
function createSource() {
  const database = new Database(":memory:");
  const stores = {
    inventory: new LocalAiSourceInventoryStore(database),
    skeleton: new LocalAiBlockSkeletonStore(database),
    checkpoint: new LocalAiSyncCheckpointStore(database),
  };
  // Size and time are both the length of the text, so the scan can notice a change only if the
  // length changes: "dog" to "dogs" shows, "dog" to "dig" would not. `options` come last and can
  // replace anything set here.
  const scan = async (files: Readonly<Record<string, string>>, options: Partial<LocalAiScanOptions> = {}) => {
    const parsed: string[] = [];
    const emitted: string[] = [];
    const removed: string[] = [];
    const counts = await runLocalAiIncrementalScan({
      ...stores,
      datastoreGuid: GUID,
      isUpdate: true,
      versions: { parserVersion: 1, projectionPolicyVersion: "1" },
      files: Object.entries(files).map(([path, text]) => ({
        normalizedRelativePath: path,
        fileId: null,
        sizeBytes: text.length,
        mtimeMs: text.length,
        family: "conversations",
        artifactKind: "log",
      })),
      // The root is appended before the error is thrown, so a broken file has already handed over
      // part of its blocks. The root is named after the first letter, so "cat" and "cats" share "c
      // root".
      async parseFile({ normalizedRelativePath: path }, append) {
        parsed.push(path);
        const text = files[path]!;
        append([block(`${text[0]} root`)]);
        if (text.includes("!")) throw Object.assign(new Error("Broken"), { code: "EBROKEN" });
        append([block(text, `${text[0]} root`)]);
        return [`${text[0]} root`];
      },
      emit: async (rows) => {
        // Written as container and uid, so that a block moved to another container shows as a
        // difference.
        emitted.push(...rows.map(({ source_uid, container }) => `${container}/${source_uid}`));
      },
      tombstone: { pluginId: "codex-local", onTombstone: (path) => removed.push(path) },
      ...options,
    });
    return { parsed, emitted, removed, counts };
  };
  return { ...stores, scan };
}

const OF_CAT = ["home/c root", "c root/cat"];
const OF_DOG = ["home/d root", "d root/dog"];
const REMOVED = buildLocalAiRemovedContainerSourceUid("codex-local", "conversations");

it("reads only what is new or has changed, and emits everything", async () => {
  const { scan, checkpoint } = createSource();
  const first = await scan({ a: "cat", b: "dog" });
  expect(first.counts).toMatchObject({ scanned: 2, parsed: 2, newFiles: 2, emittedBlocks: 4 });
  // "a" is not parsed, yet its blocks are emitted from what was stored: two from there and two
  // from the parsed "b" make 4.
  expect(await scan({ a: "cat", b: "dogs" })).toMatchObject({
    parsed: ["b"],
    emitted: [...OF_CAT, "home/d root", "d root/dogs"],
    counts: { skipped: 1, changed: 1, reprocessed: 0, emittedBlocks: 4 },
  });
  const versions = { parserVersion: 2, projectionPolicyVersion: "1" };
  // The file is as it was, but the parser version is not, which counts as reprocessed and not as
  // changed.
  expect((await scan({ a: "cat" }, { versions })).counts).toMatchObject({ reprocessed: 1 });
  expect((await scan({ a: "cat" }, { versions, forceFullRescan: true })).counts).toMatchObject({
    changed: 1,
  });
  expect((await scan({ a: "cat" }, { versions, isUpdate: false })).parsed).toEqual(["a"]);
  // Five scans have run on this datastore, each adding one to the generation.
  expect(checkpoint.get(GUID)).toMatchObject({ generation: 5, status: "complete", last_path: "a" });
});

it("lets the last good state stand for a file that can't be read, and tries again", async () => {
  const { scan, inventory } = createSource();
  await scan({ a: "cat" });
  // The root of "cat!" was appended before the failure but must not take the place of the stored
  // blocks. "b" has no earlier state, so nothing is emitted for it.
  expect(await scan({ a: "cat!", b: "dog!" })).toMatchObject({
    emitted: OF_CAT,
    counts: { failed: 2, parsed: 0 },
  });
  // The size is still that of "cat", not the 4 of "cat!": a failure leaves the last good facts in
  // place.
  expect(inventory.get(GUID, "a")).toMatchObject({
    status: "failed",
    failure_code: "EBROKEN",
    size_bytes: 3,
  });
  expect((await scan({ a: "cats", b: "dog" })).counts).toMatchObject({ parsed: 2, reprocessed: 1 });
  expect(inventory.get(GUID, "a")).toMatchObject({ status: "imported", failure_code: null });
});

it("ends when the import is cancelled or the disk is full, and says next time how far it had got", async () => {
  const { scan, checkpoint } = createSource();
  const cancellation = new CancellationToken();
  // Cancels as soon as the first file is done, so "a" is handled and "b" is not.
  const cancelled = scan(
    { a: "cat", b: "dog" },
    { cancellation, onFileHandled: () => cancellation.cancel() },
  );
  await expect(cancelled).rejects.toMatchObject({ code: "CANCELLED" });
  // The unfinished scan keeps its generation 1 and names "a" as the last path it completed.
  expect(checkpoint.begin(GUID)).toEqual({ generation: 1, resumed: true, resumeAfterPath: "a" });
  // A full disk has to reject the whole scan, not be counted as one failed file.
  const emit = () => Promise.reject(Object.assign(new Error("Full"), { code: "SQLITE_FULL" }));
  await expect(scan({ a: "cat" }, { emit })).rejects.toThrow("Full");
});

it("moves what is gone below the removed ones, once for all of them, and back", async () => {
  const { scan } = createSource();
  await scan({ a: "cat", b: "dog" });
  const gone = [`${REMOVED}/c root`, "c root/cat", `${REMOVED}/d root`, "d root/dog"];
  const { emitted, removed, counts } = await scan({});
  // The first row is left out of the comparison. After it, the roots have the removed container,
  // while the children still hang below their own roots.
  expect(emitted.slice(1)).toEqual(gone);
  expect([removed, counts.deleted]).toEqual([["a", "b"], 2]);
  // Files already known as gone are not reported again, but their 4 blocks are still emitted.
  expect(await scan({})).toMatchObject({ removed: [], counts: { deleted: 0, emittedBlocks: 4 } });
  expect((await scan({ a: "cat" })).emitted.slice(0, 2)).toEqual(OF_CAT);
});

it("takes a file for moved that is there under another path, and for present behind a closed folder", async () => {
  const { scan, inventory } = createSource();
  await scan({ a: "cat", b: "dog" });
  // "c" has the size and time of "a", which is gone, so it takes over its entry. "b" is missing
  // too, but an unreliable source is no proof of that, so its blocks stay below home.
  expect(await scan({ c: "cat" }, { sourceReliable: false })).toMatchObject({
    emitted: [...OF_CAT, ...OF_DOG],
    removed: [],
    counts: { deleted: 0 },
  });
  expect(inventory.listByDatastore(GUID).map((row) => row.normalized_relative_path)).toEqual(["b", "c"]);
});

it("keeps the blocks of a file together", () => {
  const { skeleton } = createSource();
  const blocks = Array.from({ length: 2500 }, (_, index) => block(`b${index}`));
  skeleton.replaceForFile(GUID, "a", blocks);
  expect(skeleton.readForFile(GUID, "a")).toEqual(blocks);
  // The second insert fails after the old rows were deleted and one was written; the count below
  // shows that both steps were undone.
  expect(() => skeleton.replaceForFile(GUID, "a", [blocks[0]!, blocks[0]!])).toThrow("UNIQUE");
  expect(skeleton.countForFile(GUID, "a")).toBe(2500);
});
