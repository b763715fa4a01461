/*
 * Copies a file between temporary folders, once into an output folder that exists and once into
 * one that doesn't.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { copyArchived } from "./copy-archived.ts";

it("makes the folders of the archive, but not the one into which it copies", async () => {
  const archive = tempFolder();
  writeFiles(archive, { "in/mbox": "From a" });
  const file = { name: "in/mbox", sizeBytes: 6 };
  const output = tempFolder();
  await copyArchived(archive, output, file);
  expect(readFileSync(join(output, "in/mbox"), "utf8")).toBe("From a");

  // `copyArchived` checks the output folder before its recursive `mkdir`, which would otherwise
  // create it without complaint.
  const gone = join(output, "drive");
  await expect(copyArchived(archive, gone, file)).rejects.toThrow("ENOENT");
  expect(existsSync(gone)).toBe(false);
});
