import { extname } from "node:path";
import {
  advise,
  explainPacked,
  isPackedOtherwise,
  type Refusal,
  refuseFile,
} from "../../../../../shared/imports/refusal.ts";
import { listNames } from "../shared/list-names.ts";
import { type ExportNode, listBelow, listFiles } from "./export-node.ts";
import type { Findings } from "./own-files.ts";

/** Why nothing can be done with something, and what would help. */
export function explainRefusal(chosen: ExportNode, findings: Findings = { proofs: new Map() }): Refusal {
  const { name, isArchive, isDirectory, children } = chosen;
  const known = findRefusal(chosen, findings);
  if (known) return known;
  if (!isDirectory) return isPackedOtherwise(name, isArchive) ? explainPacked(name) : refuseFile(name);
  const packed = children?.find((each) => isPackedOtherwise(each.name, isArchive));
  if (packed) return explainPacked(packed.name);
  const files = listFiles(chosen);
  if (isArchive && files.length > 0) return explainUnpacked(name, files);
  return advise(
    `The ${isArchive ? "archive" : "folder"} “${name}” is empty, or Kestrune may not read it.`,
    "Choose another one.",
  );
}

/** "Files and folders" leaves files where they are, so that it can't take them out of an archive. */
export function explainUnpacked(archiveName: string, files: readonly ExportNode[]): Refusal {
  const come = files.length === 1 ? "1 file comes" : `${files.length.toLocaleString("en")} files come`;
  return advise(
    `${come} in only from a folder${nameEndings(files)}.`,
    `Unpack “${archiveName}”, and drop the folder.`,
  );
}

/** For what lies beside the files of a program that an import reads. There may be more than anybody has looked at. */
export function explainBesideProgram(files: readonly ExportNode[], isAll: boolean): Refusal {
  const endings = nameEndings(files);
  if (files.length === 1 && isAll) {
    return advise(
      `1 file stays out${endings}. It seems to be the program’s.`,
      "If it is yours, drop it by itself.",
    );
  }
  const others = isAll ? `${files.length.toLocaleString("en")} files` : "All other files";
  return advise(
    `${others} stay out${endings}. They seem to be the program’s.`,
    "If some are yours, drop these by themselves.",
  );
}

/** What is known of the content of something that nothing here reads. */
export function findRefusal(chosen: ExportNode, { proofs }: Findings): Refusal | undefined {
  for (const { path } of listBelow(chosen).files) {
    const proof = proofs.get(path);
    if (proof && "refusal" in proof) return proof.refusal;
  }
  return undefined;
}

const MOST_NAMED = 3;

/** "“a.jpg” and “b.jpg”", or "“a.jpg” and 6 other files". */
export function nameFiles(files: readonly ExportNode[]): string {
  const [first, ...others] = files.map(({ name }) => name);
  if (others.length < MOST_NAMED) return listNames(files.map(({ name }) => name));
  return `“${first}” and ${others.length.toLocaleString("en")} other files`;
}

const MOST_ENDINGS = 2;

/** " (.jpg, .html and others)", the most frequent first. Nothing for files without an ending. */
export function nameEndings(files: readonly ExportNode[]): string {
  const byEnding = Map.groupBy(files, ({ name }) => extname(name).toLowerCase());
  const endings = [...byEnding]
    .filter(([ending]) => ending !== "")
    .toSorted(([, one], [, other]) => other.length - one.length)
    .map(([ending]) => ending);
  if (endings.length === 0) return "";
  const shown = endings.slice(0, MOST_ENDINGS);
  return ` (${shown.join(", ")}${byEnding.size > shown.length ? " and others" : ""})`;
}
