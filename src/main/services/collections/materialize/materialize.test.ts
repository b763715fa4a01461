/*
 * Runs the materialize action from its invocation to the files on disk, in a temporary vault and
 * destination, and the folder writer once on its own. The shared setup adds blocks to two
 * datastores and gives a `materialize` helper that returns what the action answered, whether it
 * succeeded or not. The tests then compare that answer with the folders and manifests that were
 * really written. Failures and a killed process are brought about by replacing the writer's
 * `commit` for a single call.
 */
import { mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { ExportEventType } from "../../../../../shared/channels/export.ts";
import type { ExportSelector } from "../../../../../shared/exports/export-selector.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { findExportObstacle } from "../../export/runs/running-exports.ts";
import { createView } from "../../projects/documents/document-views.ts";
import { createProjectRows } from "../../projects/records/create-project-rows.ts";
import { startCollections, VAULT } from "../testing/start-collections.ts";
import { MaterializeFolderWriter } from "./materialize-folder-writer.ts";

/**
 * Notes holds the entry `a` with `part` inside it, and Mail holds the entry `b`: three blocks, but
 * two entries. The counts expected below rest on this.
 */
async function startWithEntries() {
  const started = await startCollections();
  const { actions, addDatastore, notes, user, vault } = started;
  // `values` is spread last, so that it can replace the empty `container`.
  const addBlock = (source_uid: string, datastore: number, values: object = {}) =>
    addRow(vault, "block", {
      source_uid,
      annotations_text: `Text of ${source_uid}`,
      datastore,
      container: null,
      ...values,
    });
  const mail = addDatastore({ name: "Mail", guid: "mail" });
  const entry = addBlock("a", notes, { is_entry: 1 });
  addBlock("part", notes, { container: entry, is_entry: 0 });
  addBlock("b", mail, { is_entry: 1 });
  const outputPath = tempFolder();
  return {
    ...started,
    outputPath,
    async materialize(selectors: readonly ExportSelector[], label?: string) {
      const input = { vaultId: VAULT, selectors, outputPath, exportId: "export-1", options: { label } };
      const result = await actions.invoke("export.materialize", input, user, { surface: "in-app" });
      // The cast names just `rootPath`, which a failed run lacks, so tests of failures match the
      // whole object instead.
      return (result.success ? result.data : result.error) as { rootPath: string };
    },
  };
}

it("writes a collection with all that belongs to its entries, and tells what has vanished", {
  timeout: 30_000,
}, async () => {
  const { addCollection, materialize, outputPath } = await startWithEntries();
  // No block `z` was added, which accounts for the one tombstone below.
  const { guid: collectionGuid } = await addCollection("abz");
  const selector = { type: "collection", collectionGuid, includeTombstones: true } as const;
  // Two runs at once under the same label must end in two folders. The label also holds a slash
  // and trailing dots, which may not reach the folder name as they are.
  const [written, other] = await Promise.all([
    materialize([selector], "To/read.."),
    materialize([selector], "To/read.."),
  ]);
  // The three blocks are `a`, `part` and `b`. There are only two documents because `part` is
  // written within that of `a`.
  const counts = { partitions: 2, blockCount: 3, documentCount: 2, tombstoneCount: 1 };
  expect(written).toMatchObject({ success: true, ...counts, missingDocuments: 0, missingFiles: 0 });
  // Compared with the full listing of the destination, so a leftover staging folder would fail
  // this too. The writer answers with resolved paths, hence the `realpathSync`.
  expect([written.rootPath, other.rootPath].sort()).toEqual(
    readdirSync(outputPath).map((name) => join(realpathSync(outputPath), name)),
  );

  const read = (...path: string[]) => JSON.parse(readFileSync(join(...path), "utf8"));
  for (const { rootPath } of [written, other])
    for (const { folder } of read(rootPath, "_snapshot.json").partitions) {
      const { target } = read(rootPath, folder, "_export_manifest.json");
      // The export's own manifest was written in the staging folder, yet has to name the final
      // place.
      expect(target.outputPath).toBe(join(rootPath, folder));
    }

  const manifest = read(written.rootPath, "_snapshot.json");
  expect(manifest).toMatchObject({ identity: { kind: "collection" }, expandedBlockCount: 3 });
  // Partitions follow the order of the picks, so the first one is that of `a`, with `part` in its
  // document.
  const [{ folder }] = manifest.partitions;
  const documents = readdirSync(join(written.rootPath, folder)).filter((name) => name.endsWith(".md"));
  expect(readFileSync(join(written.rootPath, folder, documents[0]!), "utf8")).toContain("Text of part");
});

it("calls the documents of a project by its name, as people know it", { timeout: 30_000 }, async () => {
  const { addCollection, materialize, vault } = await startWithEntries();
  createView(vault, createProjectRows(vault, { name: "Trip" }), "Packing", "p");
  const { guid: collectionGuid } = await addCollection("p");
  const { rootPath } = await materialize([{ type: "collection", collectionGuid, includeTombstones: true }]);
  const written = readdirSync(rootPath, { recursive: true, withFileTypes: true });
  const files = written.filter((each) => each.isFile());
  expect(files.map(({ name }) => name)).toContain("Packing.md");
  expect(readdirSync(rootPath)).toContain("Trip");
  // Takes in the manifests as well as the documents, so the marker may appear in neither.
  const texts = files.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"));
  expect(texts.join()).not.toContain("[Internal]");
});

it("writes sources as a whole, and everything with what was written in projects", {
  timeout: 30_000,
}, async () => {
  const { addDatastore, events, materialize, notes, vault } = await startWithEntries();
  createView(vault, createProjectRows(vault, { name: "Trip" }), "Packing", "p");
  addDatastore({ name: "Empty" });
  addDatastore({ name: "Former", status: "deleting" });
  const listFolders = async (datastoreIds?: number[]) => {
    const { rootPath } = await materialize([{ type: "whole-sources", datastoreIds }], "Everything");
    // Keeps directories only, which leaves out the manifest beside them.
    return readdirSync(rootPath, { withFileTypes: true }).flatMap((each) =>
      each.isDirectory() ? each.name : [],
    );
  };
  // `Empty` has no blocks and `Former` is being deleted, so neither gets a folder.
  expect(await listFolders()).toEqual(["Mail", "Notes", "Trip"]);
  // Gathered before the second run, whose progress would begin anew at a low number.
  const told = events
    .filter(([type]) => type === ExportEventType.PROGRESS)
    .map(([, data]) => Number(data.percent));
  expect(told.length).toBeGreaterThan(3);
  // Each of the exports counts for itself from the start, but what is told across all of them may
  // not fall.
  expect(told).toEqual(told.toSorted((one, other) => one - other));
  expect(told.at(-1)).toBe(100);
  expect(await listFolders([notes])).toEqual(["Notes"]);
});

it("leaves nothing behind when it fails", { timeout: 30_000 }, async () => {
  const { materialize, outputPath } = await startWithEntries();
  // Fails at the last step, when the staging folder is already filled and there is something to
  // clean up.
  vi.spyOn(MaterializeFolderWriter.prototype, "commit").mockRejectedValueOnce(new Error("Disk full"));
  const selector: ExportSelector = { type: "source-uid-roots", sourceUids: ["a", "b"] };
  expect(await materialize([selector])).toMatchObject({ error: "materialize-failed", message: "Disk full" });
  const nothing = { success: false, message: "There is nothing to export." };
  expect(await materialize([{ ...selector, sourceUids: ["gone"] }])).toMatchObject(nothing);
  // The listing includes names that begin with a dot, so a hidden staging folder would show up
  // here.
  expect(readdirSync(outputPath)).toEqual([]);
});

it("deletes at the next start what was being written when the application was killed, and no other folder", async () => {
  const { outputPath, subsystem, createSubsystem, unfinishedFolders, materialize } = await startWithEntries();
  const { promise: killed, resolve: kill } = Promise.withResolvers<void>();
  // A promise that never settles stands in for the kill: the folder is filled, but neither renamed
  // nor cleaned up.
  vi.spyOn(MaterializeFolderWriter.prototype, "commit").mockImplementationOnce(() => {
    kill();
    return new Promise(() => {});
  });
  // Not awaited, because it cannot finish while `commit` hangs.
  void materialize([{ type: "source-uid-roots", sourceUids: ["b", "a"] }], "Trip");
  // It isn't known yet where these lie.
  await vi.waitFor(() => expect(findExportObstacle(VAULT, "mail")).toContain("“Trip” is being exported"));
  await killed;
  // By now the runner has set the sources, so the obstacle is named after the datastore and no
  // longer after the selection.
  expect(findExportObstacle(VAULT, "mail")).toContain("“Mail” is being exported");
  const [hidden = ""] = readdirSync(outputPath);
  expect(hidden).toMatch(/^\.Trip.*\.tmp-/);
  // Differs from the real one in the last character only, which is a hex digit there and so never
  // an underscore. It shows that folders are deleted by their noted path and not by the look of
  // their name.
  const alike = hidden.replace(/.$/, "_");
  mkdirSync(join(outputPath, alike));

  await subsystem.shutdown();
  const next = createSubsystem();
  await next.initialize();
  onTestFinished(() => next.shutdown());

  // The deletion may still be going on after `initialize` has resolved, so the notes are watched
  // until they are gone.
  await vi.waitFor(() => expect(readdirSync(unfinishedFolders)).toEqual([]), 10_000);
  expect(readdirSync(outputPath)).toEqual([alike]);
});

it("stages only where it may write", async () => {
  const folder = tempFolder();
  const unfinished = { begin: async () => {}, end: async () => {} };
  // A fixed suffix makes the name of the staging folder predictable, which the last case needs.
  const writer = new MaterializeFolderWriter(unfinished, () => "same");
  const begin = async (path: string, name: string) => {
    const begun = await writer.beginStaging(path, name);
    return begun.ok ? begun.staging.folderName : begun.reason;
  };
  symlinkSync("/etc", join(folder, "settings"));
  mkdirSync(join(folder, "Trip"));
  expect(await begin(folder, "../Trip")).toBe("invalid-folder-name");
  // The link itself lies in a permitted folder; only the place it leads to is protected.
  expect(await begin(join(folder, "settings"), "Trip")).toBe("blacklisted-destination");
  expect(await begin(folder, "Trip")).toBe("Trip-2");
  // `Trip-2` was never committed and is not on disk, but it is still promised, so the next name is
  // `Trip-3`. Its staging path is occupied here, which must lead to a refusal and not to filling a
  // foreign folder.
  mkdirSync(join(folder, ".Trip-3.tmp-same"));
  expect(await begin(folder, "Trip")).toBe("path-escape");
});
