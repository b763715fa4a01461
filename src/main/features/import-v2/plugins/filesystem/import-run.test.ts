import { cpSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";

const UNCHANGED = { blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 };

it("brings only what has changed when a folder is imported again, also after it was copied or moved", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "papers");
  writeFiles(folder, { "a.txt": "A", "letters/b.txt": "B", "letters/old.txt": "C" });
  const { datastoreGuid, statistics } = await importInThread(vault, "filesystem", folder);
  expect(statistics.activity).toMatchObject({ blocksAdded: 5 });
  const update = async (path: string) =>
    (await importInThread(vault, "filesystem", path, datastoreGuid)).statistics.activity;
  expect(await update(`${folder}/`)).toMatchObject(UNCHANGED);

  writeFileSync(join(folder, "a.txt"), "changed");
  rmSync(join(folder, "letters/old.txt"));
  expect(await update(folder)).toMatchObject({ blocksAdded: 0, blocksModified: 1, blocksDeleted: 1 });

  const moved = join(vault.folder, "moved");
  cpSync(folder, moved, { recursive: true });
  rmSync(folder, { recursive: true });
  cpSync(moved, folder, { recursive: true });
  expect(await update(folder)).toMatchObject(UNCHANGED);

  rmSync(moved, { recursive: true });
  renameSync(folder, moved);
  // Its name, and where to find its two files.
  expect(await update(moved)).toMatchObject({ ...UNCHANGED, blocksModified: 3 });
  expect(vault.client.db.get("SELECT source_uri FROM datastore")).toEqual({ source_uri: moved });
  expect(await update(moved)).toMatchObject(UNCHANGED);
});
