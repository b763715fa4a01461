/*
 * Imports small text files into a datastore on disk, event by event, and checks where their bytes
 * end up: which event owns them in the index, what the manifests say and which copies are gone.
 * The shared helper performs a whole import, from the commit through the written package to the
 * compaction; tests that stop earlier call resourceImport and leave the later steps out. Others
 * take the file effects back, or kill the writer midway and run the recovery.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { rollbackFileEffect } from "../blocks/rollback-file-effect.ts";
import { reconcileDatastoreCommitJournals } from "./commit-journal-reconcile.ts";
import { compactCommittedEvent } from "./compact-committed-event.ts";
import { countPendingCompactionMarkers } from "./compaction-marker.ts";
import { acquireDatastoreLock } from "./datastore-write-lock.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { readHealthSidecar } from "./health-sidecar.ts";
import { processPendingCompactions } from "./process-pending-compactions.ts";
import type { ResourceCommitTelemetry } from "./resource-diff.ts";
import { loadResourceIndex, saveResourceIndex } from "./resource-index.ts";
import { runResourceInvariants } from "./resource-invariants.ts";
import { ResourceResolver } from "./resource-resolver.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";
import { resourceImport } from "./testing/resource-import.ts";
import { runDoomedWriter } from "./testing/run-doomed-writer.ts";

function datastore() {
  const folder = datastoreFolder();
  const { datastoreDir, indexPath, pathOf } = folder;
  const manifestOf = (event: number) =>
    JSON.parse(readFileSync(join(datastoreDir, `events/${event}/resources/manifest.json`), "utf8"));
  /** Imports files with these texts, and commits the package. */
  const importTexts = async (event: number, ...texts: string[]) => {
    const run = await resourceImport(datastoreDir, event);
    await run.commit(texts.map((text) => run.source(text)));
    // Has to be there before the compaction, as it stands for the committed package, after which
    // earlier events may give up their copies.
    writeFileSync(join(datastoreDir, `events/${event}/metadata.json`), "{}");
    await compactCommittedEvent(run.event);
    return run.context.getStageMetadata<ResourceCommitTelemetry>("cleanup");
  };
  // Undefined when the index has no entry or the owner's file holds another text. If the index
  // names an event without the file, the read throws, so a wrong owner can't pass unnoticed.
  const ownerOf = async (text: string) => {
    const owner = (await loadResourceIndex(indexPath)).entries[hashNameOf(text)]?.ownerEventSequence;
    return owner !== undefined && readFileSync(pathOf(owner, text), "utf8") === text ? owner : undefined;
  };
  const expectSound = async () =>
    expect(await runResourceInvariants(datastoreDir, { level: "deep" })).toMatchObject({ violations: [] });
  return { ...folder, manifestOf, importTexts, ownerOf, expectSound };
}

describe("the files of an import", () => {
  it("move on from event to event", async () => {
    const { importTexts, ownerOf, expectSound, datastoreDir, manifestOf, pathOf } = datastore();
    // "old" and "kept" are 3 and 4 bytes, so 7 come from the source. No index exists yet, which is
    // why it counts as rebuilt.
    expect(await importTexts(1, "old", "kept")).toMatchObject({
      indexRebuiltOnOpen: true,
      resourceDiff: { addedCount: 2, previousEventSequence: null, bytesWrittenFresh: 7, indexSize: 2 },
    });
    // Only the 4 bytes of "kept" move. "old" is lost to event 2 but keeps its index entry with
    // event 1 as owner, so the index still has 2 entries.
    expect(await importTexts(2, "kept")).toMatchObject({
      indexRebuiltOnOpen: false,
      resourceDiff: { addedCount: 0, unchangedCount: 1, lostCount: 1, bytesCopiedForward: 4, indexSize: 2 },
    });
    expect(existsSync(pathOf(1, "kept"))).toBe(false);
    // "kept" is in event 2, "old" only in event 1 and "new" nowhere, which gives one file of each
    // kind.
    expect(await importTexts(3, "kept", "old", "new")).toMatchObject({
      resurrectSourceEventSequences: [1],
      resourceDiff: { unchangedCount: 1, resurrectCount: 1, addedCount: 1, lostCount: 0 },
    });

    for (const text of ["kept", "old", "new"]) expect(await ownerOf(text)).toBe(3);
    // Once event 3 has taken "kept" over, the manifest of event 2 still lists it, but as retained,
    // and names its successor.
    expect(manifestOf(2)).toMatchObject({
      supersededBy: 3,
      resources: { [hashNameOf("kept")]: { materialization: "retained" } },
      changeSet: {
        lost: [{ hashFilename: hashNameOf("old"), originalName: "old.txt", resurrectedAt: null }],
      },
    });
    expect(await readHealthSidecar(datastoreDir)).toMatchObject({
      health: {
        pendingCompactionCount: 0,
        lastCommittedEventSequence: 3,
        invariantSummary: { passed: true },
      },
    });
    await expectSound();
  });

  it("come from the source again when the datastore has lost them", async () => {
    const { importTexts, ownerOf, remove, commit } = datastore();
    await importTexts(1, "gone", "rewound", "gone too");
    // Event 2 claims to have been given "gone", while the other two are only retained there. With
    // "gone" and event 1's "gone too" removed, one file must be repaired, one taken from an older
    // event and one read from the source as new.
    commit(2, { gone: "added", rewound: "retained", "gone too": "retained" });
    remove(2, "gone");
    remove(1, "gone too");
    const counts = { repairedCount: 1, resurrectCount: 1, addedCount: 1 };
    expect(await importTexts(3, "gone", "rewound", "gone too")).toMatchObject({ resourceDiff: counts });
    for (const text of ["gone", "rewound", "gone too"]) expect(await ownerOf(text)).toBe(3);
  });

  it("go on as they are where the source doesn't have what they have lost", async () => {
    const { datastoreDir, importTexts, pathOf, write } = datastore();
    await importTexts(1, "letter");
    // Three of the six bytes are left, while the index still notes six.
    write(1, hashNameOf("letter"), "let");
    const { commit, source } = await resourceImport(datastoreDir, 2);
    // The source is the damaged copy itself, so there is nothing better to read and the three
    // bytes are carried on.
    const kept = source("letter", { sourcePath: pathOf(1, "letter"), sizeBytes: 6 });
    await commit([{ ...kept, sha256: hashNameOf("letter", "") }]);
    expect(readFileSync(pathOf(2, "letter"), "utf8")).toBe("let");
    // Now the source has all six bytes, so the short copy counts as missing and the file is
    // repaired.
    expect(await importTexts(3, "letter")).toMatchObject({ resourceDiff: { repairedCount: 1 } });
    expect(readFileSync(pathOf(3, "letter"), "utf8")).toBe("letter");
  });

  it("keep their bytes under a better name, and are found under the earlier one, too", async () => {
    const { datastoreDir, importTexts, expectSound, indexPath, write } = datastore();
    const importAs = async (event: number, extension: string) => {
      const { commit, context, event: committed, source } = await resourceImport(datastoreDir, event);
      const [result] = await commit([source("house", { originalName: `house${extension}` })]);
      write(event, "../metadata.json", "{}");
      await compactCommittedEvent(committed);
      return { ...context.getStageMetadata<ResourceCommitTelemetry>("cleanup"), result };
    };
    const resolver = new ResourceResolver({ debug() {}, info() {}, warn() {}, error() {} });
    const find = (extension: string) =>
      resolver.resolve({ datastoreDir, datastoreGuid: "mail", filename: hashNameOf("house", extension) });
    // Only stored resources have 64 hex digits in their path, so manifests and metadata stay out
    // of the list.
    const listStored = () =>
      readdirSync(join(datastoreDir, "events"), { recursive: true }).filter((name) =>
        /[0-9a-f]{64}/.test(`${name}`),
      );
    await importAs(1, ".dwg.bin");

    // The same bytes come under another extension: nothing is added or lost, and the entry of the
    // former name goes, which leaves an index of 1.
    expect(await importAs(2, ".dwg")).toMatchObject({
      result: { isKnown: true },
      resourceDiff: { unchangedCount: 1, addedCount: 0, lostCount: 0, indexSize: 1 },
    });
    const stored = join("2", "resources", hashNameOf("house", ".dwg"));
    expect(listStored()).toEqual([stored]);
    const place = { absolutePath: join(datastoreDir, "events", stored), source: "index" };
    for (const extension of [".dwg", ".bin"]) expect(await find(extension)).toMatchObject(place);
    expect(
      await resolver.resolve({ datastoreDir, datastoreGuid: "mail", filename: hashNameOf("x") }),
    ).toBeNull();
    await expectSound();

    // As an index has it that was written before the earlier event gave up its copy.
    const index = await loadResourceIndex(indexPath);
    const entry = index.entries[hashNameOf("house", ".dwg")]!;
    // Adds the former name with event 1 as owner, where the file no longer lies. The resolver must
    // still arrive at the copy in event 2.
    const former = { [hashNameOf("house", ".bin")]: { ...entry, ownerEventSequence: 1 } };
    await saveResourceIndex(indexPath, { ...index, entries: { ...index.entries, ...former } });
    expect(await find(".bin")).toMatchObject(place);
    await saveResourceIndex(indexPath, index);

    // From an event that is not the last one.
    await importTexts(3, "other");
    // Event 3 has only "other", so "house" comes from event 2 and takes its third extension on the
    // way.
    expect(await importAs(4, ".dxf")).toMatchObject({ resourceDiff: { resurrectCount: 1, indexSize: 2 } });
    expect(listStored()).toContain(join("4", "resources", hashNameOf("house", ".dxf")));
    expect(listStored()).toHaveLength(2);
    await expectSound();
  });

  it("are told apart from files that only changed", async () => {
    const { datastoreDir, importTexts } = datastore();
    await importTexts(1, "photo", "other");
    const { commit, context, source } = await resourceImport(datastoreDir, 2);
    // Trimmed and in lower case this is "photo.txt", the name of a lost file, so "photo" counts as
    // replaced and only "other" as really lost.
    await commit([source("retouched", { originalName: " Photo.TXT" })]);
    expect(context.stages.cleanup).toMatchObject({
      success: false,
      resourceDiff: { lostCount: 2, lostRebytesReplacedCount: 1, lostLogicalCount: 1 },
    });
  });

  it("are stored as far as they can be had, each once", async () => {
    const { datastoreDir, manifestOf, expectSound } = datastore();
    const { commit, context, source, tempDb } = await resourceImport(datastoreDir, 1);
    // The second "a" has the same bytes and so the same stored file. The last three can't be
    // stored and are skipped with a warning each, in this order, without failing the commit.
    const results = await commit([
      source("a"),
      source("a", { originalName: "copy.txt", referencedBy: "other note" }),
      source("evil", { originalName: "x./../../../evil" }),
      { ...source("b"), sourcePath: join(datastoreDir, "missing") },
      { ...source("c"), sourcePath: "/etc/hostname" },
    ]);
    const [copy] = results.slice(1);
    expect(results).toEqual([copy, copy]);
    expect(copy).toMatchObject({ hashFilename: hashNameOf("a"), copied: true, sizeBytes: 1 });
    // The later reference to "a" gives the entry its name. addedCount says 5 since it counts what
    // was intended, not what was stored.
    expect(manifestOf(1)).toMatchObject({
      resources: { [hashNameOf("a")]: { originalName: "copy.txt", referencedBy: "other note" } },
      changeSet: { addedCount: 5 },
    });
    expect(context.warnings.map(({ message }) => message)).toEqual([
      "[CleanupStage] Skipping resource (copy failed)",
      "[CleanupStage] Skipping resource (source not found)",
      "[CleanupStage] Skipping resource (copy failed)",
    ]);
    // One file and the manifest are created, the index is replaced. Without an earlier event there
    // is no compaction marker to record.
    expect(await tempDb.getEffectStats()).toMatchObject({ byType: { file_create: 2, file_replace: 1 } });
    expect(readdirSync(join(datastoreDir, "events/1/resources"))).toHaveLength(2);
    await expectSound();
  });

  it("fail the import when the disk is full", async () => {
    const { datastoreDir } = datastore();
    const { commit, context, source } = await resourceImport(datastoreDir, 1);
    const full = Object.assign(new Error("No space left"), { code: "ENOSPC" });
    // Other failed copies only cost a warning and their file, but a full disk has to stop the
    // commit with the very same error.
    vi.spyOn(context.fsApi, "validateReadable").mockImplementation(() => {
      throw full;
    });
    await expect(commit([source("a")])).rejects.toBe(full);
  });

  it("leave no trace where there are none", async () => {
    const { datastoreDir } = datastore();
    const { commit } = await resourceImport(datastoreDir, 1);
    // Without resources or a plugin that supports them the commit ends after making the folder, so
    // neither index nor manifest appears.
    expect(await commit([], { pluginSupportsResources: false })).toEqual([]);
    expect(readdirSync(datastoreDir, { recursive: true })).toEqual([
      "events",
      "events/1",
      "events/1/resources",
    ]);
  });
});

describe("an import that is taken back", () => {
  it("leaves the datastore as it was", async () => {
    const { datastoreDir, importTexts, indexPath, ownerOf, expectSound } = datastore();
    await importTexts(1, "old", "kept");
    await importTexts(2, "kept");
    const index = readFileSync(indexPath, "utf8");

    // Neither the package nor the compaction follows, so the earlier events still have their
    // copies, and one marker waits.
    const { commit, source, tempDb } = await resourceImport(datastoreDir, 3);
    await commit(["kept", "old", "new"].map((text) => source(text)));
    expect(await countPendingCompactionMarkers(datastoreDir)).toBe(1);
    for (const effect of await tempDb.getEffectsForRollback()) await rollbackFileEffect(effect, () => {});

    // Equal as text, generatedAt included, because the recorded effect carries the old bytes of
    // the index.
    expect(readFileSync(indexPath, "utf8")).toBe(index);
    expect(await countPendingCompactionMarkers(datastoreDir)).toBe(0);
    expect(readdirSync(join(datastoreDir, "events/3/resources"))).toEqual([]);
    expect([await ownerOf("old"), await ownerOf("kept")]).toEqual([1, 2]);
    await expectSound();

    await importTexts(4, "kept", "old");
    expect([await ownerOf("old"), await ownerOf("kept")]).toEqual([4, 4]);
    await expectSound();
  });
});

describe("an import whose process is killed", () => {
  // The written index is the turning point: killed before it, the import is undone; killed after
  // it, the import is completed.
  it.each([
    [FAULT_LABELS.PREFLIGHT_DONE, "before"],
    [FAULT_LABELS.RESOURCES_COPIED, "before"],
    [FAULT_LABELS.N1_MANIFEST_WRITTEN, "before"],
    [FAULT_LABELS.INDEX_WRITTEN, "after"],
    [FAULT_LABELS.COMPACTION_BEFORE_DELETE, "after"],
  ])("at %s leaves its datastore as it was %s", async (killAt, state) => {
    const { datastoreDir, importTexts, ownerOf, expectSound } = datastore();
    await importTexts(1, "old", "kept");
    await importTexts(2, "kept");
    await runDoomedWriter("commit", datastoreDir, killAt);

    await reconcileDatastoreCommitJournals(datastoreDir);
    await processPendingCompactions(datastoreDir);
    await ensureResourceIndex({ datastoreDir });
    const owners = [await ownerOf("old"), await ownerOf("kept"), await ownerOf("new")];
    expect(owners).toEqual(state === "before" ? [1, 2, undefined] : [3, 3, 3]);

    // The killed process mustn't keep the next writer from getting the lock.
    const lock = await acquireDatastoreLock(datastoreDir, { importId: "next" });
    await importTexts(4, "kept", "old", "new");
    await lock.release();
    expect([await ownerOf("old"), await ownerOf("kept"), await ownerOf("new")]).toEqual([4, 4, 4]);
    await expectSound();
  });

  it("before its package is committed leaves no file twice once the next import has come", async () => {
    const { datastoreDir, importTexts, pathOf, expectSound } = datastore();
    await importTexts(1, "kept");
    const { commit, source } = await resourceImport(datastoreDir, 2);
    // Event 2 gets its copy but no metadata file and no compaction, so "kept" lies in events 1 and
    // 2 until the third import clears both.
    await commit([source("kept")]);
    await importTexts(3, "kept");
    expect([1, 2, 3].map((event) => existsSync(pathOf(event, "kept")))).toEqual([false, false, true]);
    expect(await readHealthSidecar(datastoreDir)).toMatchObject({ health: { pendingCompactionCount: 0 } });
    await expectSound();
  });
});
