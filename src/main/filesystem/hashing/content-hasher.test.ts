/*
 * Hashes real files through a VFS whose "app" provider serves a temporary folder. It compares the
 * digest of text with that of bytes, and a single failure, which reaches the caller, with one in a
 * batch, which is only reported.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { AppStorageAdapter } from "../adapters/app-storage-adapter.ts";
import { VFS } from "../registry/vfs.ts";
import { ContentHasher } from "./content-hasher.ts";

it("files are known by their digest", async () => {
  const folder = tempFolder();
  const vfs = new VFS();
  vfs.registerProvider("app", new AppStorageAdapter(folder));
  const hasher = new ContentHasher(vfs);
  writeFileSync(join(folder, "empty"), "");
  writeFileSync(join(folder, "text"), "Grüße");
  // These two bytes are not valid UTF-8. Decoding replaces them, so the text's digest is taken
  // from other bytes than the stream's.
  writeFileSync(join(folder, "bytes"), Uint8Array.of(0xff, 0xfe));

  const empty = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  expect(await hasher.computeHash("app://empty")).toBe(empty);
  expect(await hasher.computeHashStream("app://text")).toBe(await hasher.computeHash("app://text"));
  expect(await hasher.computeHashStream("app://bytes")).not.toBe(await hasher.computeHash("app://bytes"));
  expect(await hasher.hasContentChanged("app://empty", empty)).toBe(false);
  expect(await hasher.hasContentChanged("app://text", empty)).toBe(true);
  await expect(hasher.hasContentChanged("app://missing", empty)).rejects.toMatchObject({ code: "NOT_FOUND" });

  const report = vi.spyOn(console, "error").mockReturnValue();
  const hashes = await hasher.computeHashesBatch(["app://empty", "app://missing", "app://text"]);
  // The map is filled in the order in which files are done, which may vary, hence the sorting. The
  // missing file has no entry at all.
  expect([...hashes.keys()].toSorted()).toEqual(["app://empty", "app://text"]);
  expect(report).toHaveBeenCalledWith("Failed to hash app://missing:", expect.any(Error));
});
