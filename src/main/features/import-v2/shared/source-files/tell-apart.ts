import { dirname, relative } from "node:path";
import type { ArchivedSourceFile } from "../../framework/source-archive.ts";
import { ensureUniqueSourceArchiveFiles } from "../source-archive-files.ts";

/**
 * Names files as the archive will keep them. Those of the same name are told apart by the folders that they lie in below
 * the one which holds all, so that a copy of that folder gives them the same names.
 */
export function tellApart<File extends Pick<ArchivedSourceFile, "name" | "sourcePath">>(
  files: readonly File[],
  takenNames: readonly string[] = [],
): File[] {
  const folder = files.map(({ sourcePath }) => dirname(sourcePath)).reduce(commonFolderOf, "");
  const placed = files.map((file) => ({
    ...file,
    sourcePath: relative(folder, file.sourcePath).replaceAll("\\", "/"),
  }));
  const named = ensureUniqueSourceArchiveFiles(placed, takenNames);
  return files.map((file, index) => ({ ...file, name: named[index]!.name }));
}

function commonFolderOf(known: string, folder: string): string {
  if (known === "") return folder;
  let common = known;
  while (relative(common, folder).startsWith("..") && dirname(common) !== common) common = dirname(common);
  return common;
}
