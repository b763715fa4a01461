import { createHash } from "node:crypto";
import { posix } from "node:path";
import type { ArchivedSourceFile, SourceArchiveDescriptor } from "../framework/source-archive.ts";

/** Tells what an archive holds, and lies beside it. */
export const SOURCE_MANIFEST_FILENAME = "source-manifest.json";

/**
 * Gives files that would replace each other in one folder new names, which are the same at every import. Names that are
 * taken already are left to others.
 */
export function ensureUniqueSourceArchiveFiles<File extends Pick<ArchivedSourceFile, "name" | "sourcePath">>(
  files: readonly File[],
  takenNames: readonly string[] = [],
): File[] {
  const names = files.map(({ name }) => normalizeArchiveFileName(name));
  const occurrences = Map.groupBy(names, toComparableName);
  const taken = new Set([SOURCE_MANIFEST_FILENAME, ...takenNames.map(toComparableName)]);
  return files.map((file, index) => {
    const wanted = names[index]!;
    const isShared = occurrences.get(toComparableName(wanted))!.length > 1;
    let name = wanted;
    for (let attempt = 0; taken.has(toComparableName(name)) || (isShared && name === wanted); attempt++) {
      name = appendStableHashSuffix(wanted, file.sourcePath, attempt);
    }
    taken.add(toComparableName(name));
    return name === file.name ? file : { ...file, name };
  });
}

/** The files that were chosen one by one. */
export function filesToArchive(archive: SourceArchiveDescriptor): readonly ArchivedSourceFile[] {
  switch (archive.type) {
    case "file":
    case "archive":
      return [archive.file];
    case "files":
      return archive.files;
    default:
      return [];
  }
}

/** The size in bytes of what an archive describes. */
export function getSourceArchiveTotalSize(archive: SourceArchiveDescriptor): number {
  switch (archive.type) {
    case "file":
    case "archive":
      return archive.file.sizeBytes;
    case "files":
      return sumSizes(archive.files);
    case "directory":
      return archive.totalSizeBytes;
    case "manifest":
      return sumSizes(archive.entries);
    default:
      throw new Error(`Unknown source archive type: ${JSON.stringify(archive)}`);
  }
}

/** A name may lead into folders, but never out of the archive. */
function normalizeArchiveFileName(name: string): string {
  const steps = name.split(/[/\\]/).filter((step) => !["", ".", ".."].includes(step.trim()));
  return steps.join("/").replaceAll("\0", "") || "file";
}

/** Some file systems hold names for equal that differ in case, or in how an accent is encoded. */
function toComparableName(name: string): string {
  return name.normalize("NFC").toLowerCase();
}

function appendStableHashSuffix(name: string, sourcePath: string, attempt: number): string {
  const hash = createHash("sha256").update(`${name}\0${sourcePath}\0${attempt}`).digest("hex");
  const { dir, name: stem, ext } = posix.parse(name);
  return posix.join(dir, `${stem}-${hash.slice(0, 8)}${ext}`);
}

function sumSizes(items: readonly { readonly sizeBytes?: number }[]): number {
  return items.reduce((total, { sizeBytes = 0 }) => total + sizeBytes, 0);
}
