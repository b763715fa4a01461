/*
 * Builds a vault with import events and their archived files, then checks which single path is
 * found for an event. Each case gives the archives by event sequence, the sequence asked for and
 * the path expected below the events folder. The table covers the choice of the event as well as
 * the reasons to find nothing.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { resolveSourceFilePath } from "./resolve-source-file-path.ts";

const file = (name: string) => ({ type: "file", file: { name, sizeBytes: 1 } });

/** Answers the source's path below its event's data. */
async function resolve(archives: Readonly<Record<number, object>>, eventSequence: number | null) {
  const vaultPath = tempFolder();
  const vault = tempVault();
  const type = addRow(vault, "event_type", {});
  for (const [sequence, archive] of Object.entries(archives)) {
    // The case's archive is spread last, so it brings its own type and names while the rest of the
    // manifest stays the same.
    const manifest = {
      ...{ schemaVersion: "1", archivedAt: "2026-01-01", importId: "a", datasourceName: "mbox" },
      archive: { totalSizeBytes: 1, containsEmbeddedMedia: false, ...archive },
    };
    const folder = `datastores/mails/events/${sequence}`;
    writeFiles(vaultPath, {
      [`${folder}/data/source-manifest.json`]: manifest,
      [`${folder}/data/a.mbox`]: "From",
    });
    // This file does exist, so the case of "../outside" can fail only because of where it lies.
    writeFiles(vaultPath, { [`${folder}/outside`]: "x" });
    // The sequence serves as the time too, which makes event 10 newer than event 1.
    const event_id = addRow(vault, "event", { type, ctime: Number(sequence) });
    const event_package_path = `vault://vault-1/${folder}/metadata.json`;
    addRow(vault, "event_import", { event_id, datastore_guid: "mails", datastore: null, event_package_path });
  }
  const place = { vaultId: "vault-1", vaultPath, datastoreGuid: "mails", eventSequence };
  const path = await resolveSourceFilePath(vault.raw, place);
  // Cuts off the temporary folder, which differs on each run. An undefined path stays undefined.
  return path?.slice(`${vaultPath}/datastores/mails/events/`.length);
}

// Events 1 and 10 stand side by side because one number begins with the other: asking for 1 must
// not find 10, not even where 10 is the only one.
it.each([
  ["the file of an import", { 1: file("a.mbox"), 10: file("a.mbox") }, 1, "1/data/a.mbox"],
  ["that of the newest import", { 1: file("a.mbox"), 10: file("a.mbox") }, null, "10/data/a.mbox"],
  [
    "the first of several files",
    { 1: { type: "files", files: [{ name: "a.mbox", sizeBytes: 1 }] } },
    1,
    "1/data/a.mbox",
  ],
  ["nothing of an import that kept none", { 1: { type: "files", files: [] } }, 1, undefined],
  ["nothing of a list of names", { 1: { type: "manifest" } }, 1, undefined],
  ["nothing that lies elsewhere", { 1: file("../outside") }, 1, undefined],
  ["nothing that is gone", { 1: file("b.mbox") }, 1, undefined],
  ["nothing by a damaged manifest", { 1: { type: "tape" } }, 1, undefined],
  ["nothing of another import", { 10: file("a.mbox") }, 1, undefined],
])("finds %s", async (_, archives, eventSequence, path) => {
  expect(await resolve(archives, eventSequence)).toBe(path);
});
