/*
 * Builds a vault with import events and their archived files, then checks the whole list of paths
 * that is found for an event. Here the answer is all or nothing: either every file that the
 * manifest names, in its order, or an empty list. The cases vary the manifest and the sequence,
 * while the files on disk are the same for each event.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { resolveSourceFilePaths } from "./resolve-source-file-paths.ts";

const file = (name: string) => ({ type: "file", file: { name, sizeBytes: 1 } });

/** Answers the paths below those of the datastore's events. */
async function resolve(archives: Readonly<Record<number, object>>, eventSequence: number | null) {
  const vaultPath = tempFolder();
  const vault = tempVault();
  const type = addRow(vault, "event_type", {});
  for (const [sequence, archive] of Object.entries(archives)) {
    const manifest = {
      schemaVersion: "1",
      archivedAt: "2026-01-01",
      importId: "a",
      datasourceName: "mbox",
      archive: { totalSizeBytes: 1, containsEmbeddedMedia: false, ...archive },
    };
    const folder = `datastores/mails/events/${sequence}`;
    // Each event gets a.mbox and b.mbox, whatever its manifest says. A manifest that names c.mbox
    // therefore names a file that is gone.
    writeFiles(vaultPath, {
      [`${folder}/data/source-manifest.json`]: manifest,
      [`${folder}/data/a.mbox`]: "From",
      [`${folder}/data/b.mbox`]: "From",
    });
    // Lies beside the data folder and exists, so only the check of its place can turn it down.
    writeFiles(vaultPath, { [`${folder}/outside`]: "x" });
    // Newest goes by ctime, which equals the sequence here: without a sequence event 10 wins over
    // event 1.
    const event_id = addRow(vault, "event", { type, ctime: Number(sequence) });
    const event_package_path = `vault://vault-1/${folder}/metadata.json`;
    addRow(vault, "event_import", { event_id, datastore_guid: "mails", datastore: null, event_package_path });
  }
  const place = { vaultId: "vault-1", vaultPath, datastoreGuid: "mails", eventSequence };
  const paths = await resolveSourceFilePaths(vault.raw, place);
  // What remains starts with the event's number, so an expected path also proves which event was
  // chosen.
  return paths.map((path) => path.slice(`${vaultPath}/datastores/mails/events/`.length));
}

const files = (...names: readonly string[]) => ({
  type: "files",
  files: names.map((name) => ({ name, sizeBytes: 1 })),
});

// Where one of two files is gone, the one that remains must not be answered either. Failures are
// an empty list and not an error.
it.each([
  ["the file of an import", { 1: file("a.mbox"), 10: file("a.mbox") }, 1, ["1/data/a.mbox"]],
  ["that of the newest import", { 1: file("a.mbox"), 10: file("a.mbox") }, null, ["10/data/a.mbox"]],
  ["all of several files", { 1: files("a.mbox", "b.mbox") }, 1, ["1/data/a.mbox", "1/data/b.mbox"]],
  ["nothing when one of several is gone", { 1: files("a.mbox", "c.mbox") }, 1, []],
  ["nothing of an import that kept none", { 1: files() }, 1, []],
  ["nothing of a list of names", { 1: { type: "manifest" } }, 1, []],
  ["nothing that lies elsewhere", { 1: file("../outside") }, 1, []],
  ["nothing that is gone", { 1: file("c.mbox") }, 1, []],
  ["nothing by a damaged manifest", { 1: { type: "tape" } }, 1, []],
  ["nothing of another import", { 10: file("a.mbox") }, 1, []],
])("finds %s", async (_, archives, eventSequence, paths) => {
  expect(await resolve(archives, eventSequence)).toEqual(paths);
});
