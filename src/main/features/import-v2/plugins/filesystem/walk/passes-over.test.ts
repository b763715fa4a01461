/*
 * Writes a small tree into a temporary folder and asks `passesOver` about the paths in it,
 * comparing the answers as one object.
 */
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { writeFiles } from "../../../framework/testing/write-files.ts";
import { passesOver } from "./passes-over.ts";

it("tells of the files of an agent which no import reads", async () => {
  // True means passed over. The manifest in "copy" closes itself and "datastores", but not "a.txt"
  // beside them.
  const files = {
    ".ssh/config": true,
    "notes/desktop.ini": true,
    "copy/vault-metadata.json": true,
    "copy/datastores/a.txt": true,
    "copy/a.txt": false,
    ".ssh.txt": false,
    ".env": false,
    "node_modules/ü.js": false,
  };
  const root = tempFolder();
  writeFiles(root, Object.fromEntries(Object.keys(files).map((path) => [path, "x"])));
  const found = Object.keys(files).map(async (path) => [path, await passesOver(root, path)]);
  expect(Object.fromEntries(await Promise.all(found))).toEqual(files);
});
