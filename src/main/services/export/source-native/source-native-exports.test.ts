import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import type { SourceManifest } from "../../../features/import-v2/packages/source-manifest.ts";
import { startExports } from "../testing/start-exports.ts";

type Archive = Partial<SourceManifest["archive"]>;

/** A datastore whose source was kept with its import. */
async function startWithArchive(datasourceName: string, archive: Archive, files: Record<string, string>) {
  const started = await startExports();
  const { addDatastore, folder, vault } = started;
  const datastore = addDatastore("old", {
    datasource: addRow(vault, "datasource", { name: datasourceName }),
  });
  const dataDir = join(folder, "datastores/old/events/1/data");
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(join(dataDir, name, ".."), { recursive: true });
    writeFileSync(join(dataDir, name), text);
  }
  const manifest = {
    schemaVersion: "1",
    archivedAt: "",
    importId: "import",
    datasourceName,
    archive: { totalSizeBytes: 9, containsEmbeddedMedia: false, ...archive },
  };
  writeFileSync(join(dataDir, "source-manifest.json"), JSON.stringify(manifest));
  writeFileSync(join(dataDir, "../metadata.json"), '{ "statistics": { "isPartlyUnread": false } }');
  addRow(vault, "event_import", {
    event_id: addRow(vault, "event", { ctime: 1, type: 1 }),
    datastore,
    datastore_guid: "old",
    event_sequence: 1,
    event_package_path: "vault://1/datastores/old/events/1/metadata.json",
  });
  const order = { ...started.request, datastoreId: "old", datastoreName: "Old", targetFormat: "source" };
  return { ...started, dataDir, datastore, order: { ...order, caller: { type: "internal" } } };
}

const file = (name: string, sizeBytes: number) => ({ name, sizeBytes });

it("gives the files of an import back as they were", async () => {
  const archive: Archive = { type: "files", files: [file("a.enex", 3), file("b.enex", 4)] };
  const { order, outputPath, subsystem, waitForEnd } = await startWithArchive("evernote", archive, {
    "a.enex": "one",
    "b.enex": "more",
  });
  mkdirSync(join(outputPath, "Old"));
  expect(await subsystem.handleCanReconstruct({ datastoreId: "old" })).toMatchObject({ eligible: true });
  expect(await subsystem.handleStartExportInternal(order)).toMatchObject({ accepted: true });
  expect(await waitForEnd()).toMatchObject({
    outputPath: join(outputPath, "Old-2"),
    statistics: { filesCreated: 2, totalBlocks: 0, qualityScore: 100 },
  });
  expect(readFileSync(join(outputPath, "Old-2/b.enex"), "utf8")).toBe("more");
  const sidecar = JSON.parse(readFileSync(join(outputPath, "Old-2/_package.json"), "utf8"));
  expect(sidecar.reconstruction).toMatchObject({
    byteFidelity: { filesMatchingSourceArchive: 2, filesRegenerated: 0 },
  });
});

it.each<[string, string, Archive, string, object]>([
  [
    "is damaged",
    "evernote",
    { type: "files", files: [file("a", 3), file("b", 9)] },
    "archive-corrupted",
    { detail: "Archive file 'b' size mismatch: manifest declares 9 bytes, actual is 4 bytes." },
  ],
  ["is of an unknown kind", "evernote", { type: "file", file: file("a", 3) }, "no-source-archive", {}],
  ["leads out of its folder", "mbox", { type: "file", file: file("../../a", 3) }, "no-source-archive", {}],
])("refuses an archive that %s", async (_, datasource, archive, reason, details) => {
  const { order, subsystem } = await startWithArchive(datasource, archive, { a: "one", b: "more" });
  const eligibility = { eligible: false, reason, ...details };
  expect(await subsystem.handleCanReconstruct({ datastoreId: "old" })).toMatchObject(eligibility);
  const selection = { type: "block-ids", blockIds: [1] } as const;
  expect(await subsystem.handleStartExportInternal({ ...order, selection })).toMatchObject({
    accepted: false,
    unavailable: { reason: "selection-not-supported" },
  });
});

it("copies a folder of mail with all that is in it", async () => {
  const archive: Archive = { type: "directory", directory: { name: "Mail", fileCount: 1 } };
  const { order, outputPath, subsystem, waitForEnd } = await startWithArchive("mbox", archive, {
    "Mail/in/mbox": "From a",
  });
  await subsystem.handleStartExportInternal(order);
  expect(await waitForEnd()).toMatchObject({ statistics: { filesCreated: 1, qualityScore: 100 } });
  expect(readFileSync(join(outputPath, "Old/Mail/in/mbox"), "utf8")).toBe("From a");
});

it("puts a lost mail archive together from its messages, if they are all there", async () => {
  const archive: Archive = { type: "file", file: file("mbox", 3) };
  const started = await startWithArchive("mbox", archive, { mbox: "one" });
  const { dataDir, datastore, order, outputPath, subsystem, vault, waitForEnd } = started;
  rmSync(join(dataDir, "mbox"));
  const addMail = (source_uid: string, sequence: number, text?: string) => {
    const metadata = JSON.stringify(text === undefined ? {} : { rawContent: btoa(text) });
    return addRow(vault, "block", {
      source_uid,
      sequence,
      metadata,
      datastore,
      is_entry: 1,
      container: null,
    });
  };
  const probe = () => subsystem.handleCanReconstruct({ datastoreId: "old" });
  expect(await probe()).toMatchObject({ eligible: false, reason: "no-source-archive" });
  addMail("two", 2, "Subject: 2\n\nFrom here\n>From there\n");
  addMail("one", 1, "Subject: 1");
  const bare = addMail("three", 3);
  expect(await probe()).toMatchObject({
    reason: "missing-provenance",
    detail: expect.stringContaining("1 of 3 email blocks"),
  });
  vault.run("DELETE FROM block WHERE _id = ?", bare);
  expect(await probe()).toMatchObject({ eligible: true });
  await subsystem.handleStartExportInternal(order);
  const statistics = { qualityScore: 65, averageLossiness: 1 };
  expect(await waitForEnd()).toMatchObject({
    statistics,
    problems: [expect.stringContaining("reassembled")],
  });
  expect(readdirSync(join(outputPath, "Old"))).toEqual(["_package.json", "archive.mbox"]);
  const lines = readFileSync(join(outputPath, "Old/archive.mbox"), "utf8").split(/\r?\n/);
  const date = "Thu Jan 01 00:00:00 1970";
  expect(lines).toEqual([
    `From one ${date}`,
    "Subject: 1",
    `From two ${date}`,
    "Subject: 2",
    "",
    ">From here",
    ">>From there",
    "",
  ]);
});
