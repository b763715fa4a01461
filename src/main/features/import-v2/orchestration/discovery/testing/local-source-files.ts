/*
 * Offers the real file system as `SourceFiles`, with the application data of the user placed below
 * one given folder.
 */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { readFileFolderItem } from "../../../../../libs/file-folder-item.ts";
import type { SourceFiles } from "../source-files.ts";

/** The files of a computer whose user has nothing but this folder. */
export function localSourceFiles(home: string): SourceFiles {
  return {
    getOsHomeUserPath: () => home,
    getOsAppDataPath: () => join(home, "data"),
    getApplicationDataLocation: async () => join(home, "data", "Roam Research", "backups"),
    checkIfFileOrFolderExists: async (path) => existsSync(path),
    // Rejects as `readdir` does, for instance with ENOTDIR for a file, which the test of
    // unreadable browsers relies on.
    getContentsOfFolder: async (path) =>
      Promise.all((await readdir(path)).map((name) => readFileFolderItem(join(path, name)))),
  };
}
