import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { cp, mkdir, rm } from "node:fs/promises";
import { dirname, join, resolve, sep } from "node:path";
import type { ImportSource, ImportSourceFile } from "../../../../../../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ReprocessSource } from "./resolve-reprocess-source.ts";

export interface ExtractedSource {
  /** Holds nothing but the copy. */
  readonly tempDir: string;
  readonly importSource: ImportSource;
}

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
 * and their age, from which importers name and date blocks. After a failure nothing is left.
 */
export async function extractReprocessSource(
  source: ReprocessSource,
  temporaryRoot: string,
): Promise<ExtractedSource> {
  // The process's number tells the next start whether anybody still needs the folder.
  const tempDir = join(temporaryRoot, `reprocess-${randomUUID()}.${process.pid}`);
  await mkdir(tempDir, { recursive: true, mode: USER_ONLY });
  try {
    return { tempDir, importSource: await extractInto(tempDir, source) };
  } catch (error) {
    await rm(tempDir, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

export function mimeTypeForFileName(name: string): string {
  const extension = /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? "";
  return MIME_TYPES.get(extension) ?? "application/octet-stream";
}

async function extractInto(tempDir: string, { dataDir, manifest }: ReprocessSource): Promise<ImportSource> {
  const copyFile = async ({
    name,
    sizeBytes,
  }: {
    name: string;
    sizeBytes: number;
  }): Promise<ImportSourceFile> => {
    const path = await copyEntry(dataDir, tempDir, name, "manifest file name");
    return { path, name, size: sizeBytes, mimeType: mimeTypeForFileName(name) };
  };
  const { type, file, files = [], directory } = manifest.archive;
  switch (type) {
    case "file":
    case "archive":
      if (!file) throw new Error(`Source manifest has type "${type}" but no file info`);
      return { type: "file", ...(await copyFile(file)) };
    case "files": {
      if (files.length === 0) throw new Error('Source manifest has type "files" but no files info');
      const copies: ImportSourceFile[] = [];
      for (const each of files) copies.push(await copyFile(each));
      return { type: "files", files: copies };
    }
    case "directory": {
      if (!directory) throw new Error('Source manifest has type "directory" but no directory info');
      const path = await copyEntry(dataDir, tempDir, directory.name, "manifest directory name");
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

async function copyEntry(dataDir: string, tempDir: string, name: string, label: string): Promise<string> {
  const source = join(dataDir, name);
  const target = join(tempDir, name);
  assertPathInside(source, dataDir, label);
  assertPathInside(target, tempDir, label);
  await mkdir(dirname(target), { recursive: true });
  await cp(source, target, { recursive: true, preserveTimestamps: true, mode: constants.COPYFILE_FICLONE });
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
