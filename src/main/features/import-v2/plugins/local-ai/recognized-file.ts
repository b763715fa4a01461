import { posix } from "node:path";
import type { SourceArchiveEntry } from "../../framework/source-archive.ts";
import type { LocalAiArtifactClassification } from "./policy/classify-artifact.ts";
import type { WalkedFile } from "./reading/walk-local-ai-files.ts";

/** A file that an importer takes something from. */
export interface LocalAiRecognizedFile {
  readonly absolutePath: string;
  /** Below the assistant's home, with "/" between its parts. */
  readonly relativePath: string;
  readonly classification: LocalAiArtifactClassification;
  readonly sizeBytes?: number;
  /** ISO 8601. */
  readonly mtime: string | null;
  readonly ctime: string | null;
  readonly extension: string;
  /** Which file it is on its device, whose own number can be another after each start. Only told, never relied on. */
  readonly fileId: string | null;
}

export function recognize(
  { absolutePath, relativePath, stat }: WalkedFile,
  classification: LocalAiArtifactClassification,
): LocalAiRecognizedFile {
  return {
    absolutePath,
    relativePath,
    classification,
    sizeBytes: stat.size,
    mtime: toIsoTextOrNull(stat.mtime),
    ctime: toIsoTextOrNull(stat.ctime),
    extension: posix.extname(relativePath).slice(1).toLowerCase(),
    fileId: stat.ino ? String(stat.ino) : null,
  };
}

/** What the history of a datastore keeps of the file. */
export function toManifestEntry(file: LocalAiRecognizedFile): SourceArchiveEntry {
  const { relativePath, sizeBytes, mtime, ctime, extension } = file;
  return {
    kind: "file",
    relativePath,
    ...(sizeBytes !== undefined && { sizeBytes }),
    mtime,
    ctime,
    extension,
  };
}

const toIsoTextOrNull = (date: Date): string | null =>
  Number.isNaN(date.getTime()) ? null : date.toISOString();

export const readFileTimestampOrNull = ({ mtime }: LocalAiRecognizedFile): Date | null =>
  mtime === null ? null : new Date(mtime);
