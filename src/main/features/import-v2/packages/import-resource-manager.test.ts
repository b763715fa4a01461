/*
 * Runs `ImportResourceManager` on real temporary folders: files with equal bytes and extension
 * share one stored copy, changed bytes are noticed, and a failed copy leaves the folder empty.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { ImportResourceManager } from "./import-resource-manager.ts";
import { hashNameOf } from "./testing/datastore-folder.ts";

it("stores a file once under the hash of its bytes", async () => {
  const folder = tempFolder();
  const resourcesDir = join(folder, "resources");
  const source = join(folder, "source");
  mkdirSync(resourcesDir);
  writeFileSync(source, "letter");
  const resources = new ImportResourceManager(resourcesDir);

  const names = [];
  for (const name of ["a.txt", "b.txt", "c.md", "README"])
    names.push(await resources.storeResource(source, name));
  // The extension is part of the name: four files with the same bytes give three names, as `a.txt`
  // and `b.txt` share one.
  expect(names).toEqual([".txt", ".txt", ".md", ""].map((extension) => hashNameOf("letter", extension)));
  expect(readdirSync(resourcesDir).sort()).toEqual([...new Set(names)].sort());
  expect((await resources.readResource(hashNameOf("letter"))).toString()).toBe("letter");
  // 400,000 bytes, against the 6 of the letter, so that a large file is stored twice and read back
  // as well.
  const film = "film".repeat(100_000);
  writeFileSync(source, film);
  for (const name of ["a.mp4", "b.mp4"]) await resources.storeResource(source, name);
  expect((await resources.readResource(hashNameOf(film, ".mp4"))).toString()).toBe(film);

  const stored = join(resourcesDir, hashNameOf("letter"));
  expect(await resources.verifyIntegrity(stored)).toBe(true);
  // As long as "letter", 6 bytes, so that only the hash can tell the difference.
  writeFileSync(stored, "forged");
  expect(await resources.verifyIntegrity(stored)).toBe(false);
  await expect(resources.verifyIntegrity(source)).rejects.toThrow("Invalid hash filename format: source");
});

it("leaves nothing behind of a file that could not be copied", async () => {
  const resourcesDir = tempFolder();
  const resources = new ImportResourceManager(resourcesDir);
  // With the hash given, nothing is read to find the name, so that the error comes from the
  // copying itself.
  await expect(resources.storeResource("/nowhere/a", "a.txt", "a".repeat(64))).rejects.toThrow("ENOENT");
  expect(readdirSync(resourcesDir)).toEqual([]);
});
