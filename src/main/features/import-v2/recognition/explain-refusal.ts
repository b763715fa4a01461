import { type ExportNode, listFiles } from "./export-node.ts";
import type { Findings } from "./own-files.ts";
import { explainPacked, findRefusal, isPackedOtherwise, nameEndings } from "./recognise-export.ts";

/** Why nothing can be done with something, and what would help. */
export function explainRefusal(chosen: ExportNode, findings: Findings = { proofs: new Map() }): string {
  const { name, isArchive, isDirectory, children } = chosen;
  const known = findRefusal([chosen], findings);
  if (known) return known;
  if (isPackedOtherwise(name)) return explainPacked(name);
  const packed = children?.find((each) => isPackedOtherwise(each.name, isArchive));
  if (packed) return explainPacked(packed.name);
  if (isDirectory && listFiles(chosen).length === 0) {
    return `The ${isArchive ? "archive" : "folder"} “${name}” is empty, or Kestrune may not read it.`;
  }
  return isArchive
    ? explainUnpacked(name, listFiles(chosen))
    : `There is nothing in “${name}” that Kestrune can import.`;
}

/** "Files and folders" leaves files where they are, so that it can't take them out of an archive. */
export function explainUnpacked(archiveName: string, files: readonly ExportNode[]): string {
  const come = files.length === 1 ? "1 file comes" : `${files.length.toLocaleString("en")} files come`;
  return `${come} in only from a folder${nameEndings(files)}. Unpack “${archiveName}”, and drop the folder.`;
}
