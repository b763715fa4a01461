/*
 * Checks that an import's event files include those of kept blocks, found in the earlier event
 * that owns them.
 */
import { expect, it } from "vitest";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { iterateEventFiles } from "./event-files.ts";
import { datastoreFolder, hashNameOf } from "./testing/datastore-folder.ts";
import { resourceImport } from "./testing/resource-import.ts";

it("takes over the files of kept blocks, also when they have another extension by now", async () => {
  const { commit, datastoreDir, pathOf } = datastoreFolder();
  commit(1, { letter: "added", house: "added", other: "added" });
  await ensureResourceIndex({ datastoreDir });
  const { context, tempDb } = await resourceImport(datastoreDir, 2);
  // "house" is asked for with another extension than its stored file has and must still be found.
  // "gone" was never committed, so it is left out, as is "other", which no row keeps.
  for (const name of [hashNameOf("letter"), hashNameOf("house", ".bin"), hashNameOf("gone")]) {
    tempDb.run("INSERT INTO kept_file (name, source_uid) VALUES (?, 'note')", name);
  }
  const places: string[] = [];
  for await (const { sourcePath } of iterateEventFiles(context, datastoreDir)) places.push(sourcePath);
  expect(places.sort()).toEqual([pathOf(1, "letter"), pathOf(1, "house")].sort());
});
