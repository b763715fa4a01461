import { randomUUID } from "node:crypto";
import { constants, cpSync, mkdirSync, rmSync, statSync } from "node:fs";
import { dirname, join, resolve, sep } from "node:path";
import type { ImportSource, ImportSourceFile } from "../../../../../../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { CountingCopy } from "../../../../services/datastore/retention/find-counting-copies.ts";
import { eventDataDir } from "../../packages/event-folders.ts";
import type { ReprocessSource } from "./resolve-reprocess-source.ts";

export interface Extraction {
  readonly source: ReprocessSource;
  readonly temporaryRoot: string;
}

export interface CopyExtraction {
  readonly copies: readonly Pick<CountingCopy, "name" | "sequence">[];
  readonly datastoreDir: string;
  readonly temporaryRoot: string;
}

export interface ExtractedSource {
  /** Holds nothing but the copy. */
  readonly tempDir: string;
  readonly importSource: ImportSource;
}

type ArchivedFile = NonNullable<ReprocessSource["manifest"]["archive"]["file"]>;

/** What is extracted is as private as the source. */
const USER_ONLY = 0o700;

const MIME_TYPES: ReadonlyMap<string, string> = new Map([
  [".json", "application/json"],
  [".enex", "application/xml"],
  [".mbox", "application/mbox"],
  [".eml", "message/rfc822"],
  ...[".db", ".sqlite", ".sqlite3", ".abbu"].map((each) => [each, "application/x-sqlite3"] as const),
  [".zip", "application/zip"],
  [".tar", "application/x-tar"],
  [".gz", "application/gzip"],
  [".md", "text/markdown"],
  [".txt", "text/plain"],
  [".csv", "text/csv"],
  [".xml", "application/xml"],
  [".html", "text/html"],
  [".edn", "application/edn"],
  [".msgpack", "application/x-msgpack"],
]);

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.reprocess");

/**
 * Copies an archived source out of its package, which another import may replace meanwhile. The copies keep their names
 * and their age, from which importers name and date blocks. After a failure nothing is left. To be called in a thread.
 */
export function extractReprocessSource({ source, temporaryRoot }: Extraction): ExtractedSource {
  return extractTo(temporaryRoot, (tempDir) => extractInto(tempDir, source));
}

/** The same for single files that several events have kept: as if all had been chosen at once, each under its own name. */
export function extractCopiedFiles({ temporaryRoot, ...extraction }: CopyExtraction): ExtractedSource {
  return extractTo(temporaryRoot, (tempDir) => joinInto(tempDir, extraction));
}

function extractTo(temporaryRoot: string, extract: (tempDir: string) => ImportSource): ExtractedSource {
  // The process's number tells the next start whether anybody still needs the folder.
  const tempDir = join(temporaryRoot, `reprocess-${randomUUID()}.${process.pid}`);
  mkdirSync(tempDir, { recursive: true, mode: USER_ONLY });
  try {
    return { tempDir, importSource: extract(tempDir) };
  } catch (error) {
    rmSync(tempDir, { recursive: true, force: true });
    throw error;
  }
}

export function mimeTypeForFileName(name: string): string {
  const extension = /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? "";
  return MIME_TYPES.get(extension) ?? "application/octet-stream";
}

function extractInto(tempDir: string, { dataDir, manifest }: ReprocessSource): ImportSource {
  const copyFile = ({ name, sizeBytes }: ArchivedFile): ImportSourceFile => {
    const path = copyEntry([dataDir, name], [tempDir, name], "manifest file name");
    return { path, name, size: sizeBytes, mimeType: mimeTypeForFileName(name) };
  };
  const { type, file, files = [], directory } = manifest.archive;
  switch (type) {
    case "file":
    case "archive":
      if (!file) throw new Error(`Source manifest has type "${type}" but no file info`);
      return { type: "file", ...copyFile(file) };
    case "files":
      if (files.length === 0) throw new Error('Source manifest has type "files" but no files info');
      return { type: "files", files: files.map(copyFile) };
    case "directory": {
      if (!directory) throw new Error('Source manifest has type "directory" but no directory info');
      const path = copyEntry([dataDir, directory.name], [tempDir, directory.name], "manifest directory name");
      return { type: "directory", path, recursive: true };
    }
    case "manifest":
      throw new Error(
        "Cannot extract a 'manifest' archive: pointer-only archives have no bytes to extract. The plugin's getPreferredLiveSource() must produce a live source for reprocess.",
      );
    default:
      throw new Error(`Unknown source archive type: ${type satisfies never}`);
  }
}

function joinInto(
  tempDir: string,
  { datastoreDir, copies }: Omit<CopyExtraction, "temporaryRoot">,
): ImportSource {
  const files = copies.map(({ sequence, name }) => {
    const path = copyEntry([eventDataDir(datastoreDir, sequence), name], [tempDir, name], "source file name");
    return { path, name, size: statSync(path).size, mimeType: mimeTypeForFileName(name) };
  });
  return { type: "files", files };
}

type Place = readonly [parent: string, name: string];

function copyEntry([sourceParent, sourceName]: Place, [targetParent, name]: Place, label: string): string {
  const source = join(sourceParent, sourceName);
  const target = join(targetParent, name);
  assertPathInside(source, sourceParent, label);
  assertPathInside(target, targetParent, label);
  mkdirSync(dirname(target), { recursive: true });
  const mode = constants.COPYFILE_FICLONE;
  cpSync(source, target, { recursive: true, preserveTimestamps: true, force: false, mode });
  return target;
}

/** A damaged manifest must not lead to the user's other files. */
function assertPathInside(path: string, parent: string, label: string): void {
  const resolved = resolve(path);
  const resolvedParent = resolve(parent);
  if (resolved === resolvedParent || resolved.startsWith(resolvedParent + sep)) return;
  logger.warn("Source extraction: path traversal detected", { label, resolved, parent });
  throw new Error(`Path traversal detected in ${label}: resolved to "${resolved}" outside "${parent}"`);
}
