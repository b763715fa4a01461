import { stat } from "node:fs/promises";
import type {
  ImportInput,
  ImportSource,
  ImportSourceFile,
} from "../../../../../shared/imports/import-input.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { fromSystemPath } from "../../../filesystem/worker/system-path.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { findArchive } from "../archives/find-archive.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import { IMPORT_SIZE_LIMIT_BYTES } from "../shared/size-limit.ts";

/** What was to be imported has gone while the import waited for its turn. */
export class ImportSourceStaleError extends ImportError {
  override readonly name = "ImportSourceStaleError";

  constructor(path: string) {
    super(ImportErrorCode.IMPORT_SOURCE_STALE, `Import source no longer exists: ${path}`);
  }
}

export function sourceFilesOf(source: ImportSource): readonly ImportSourceFile[] {
  if (source.type === "files") return source.files;
  return source.type === "file" ? [source] : [];
}

/** Where the files and folders lie that an import reads. */
export function sourcePathsOf(source: ImportSource): string[] {
  const paths = source.type === "directory" ? [source.path] : sourceFilesOf(source).map(({ path }) => path);
  return paths.map(toPhysicalPath);
}

/** The file in which the data lies that an import is given, if it is given no more than that. */
export function referencedPathOf(source: ImportSource): string | undefined {
  if (source.type !== "data" || !isRecord(source.data)) return undefined;
  const { path } = source.data;
  return typeof path === "string" ? path : undefined;
}

/** Gives the names of the files that are too large. An archive counts as a folder, which may be of any size. */
export async function validateFileSizes(
  files: readonly ImportSourceFile[],
  logger: NamedLogger,
): Promise<string[]> {
  const tooLarge: string[] = [];
  for (const { path, name } of files) {
    try {
      const physicalPath = toPhysicalPath(path);
      if (findArchive(physicalPath)) continue;
      const { size } = await stat(physicalPath);
      if (size > IMPORT_SIZE_LIMIT_BYTES) tooLarge.push(name);
    } catch (error) {
      const details = { path, error: messageOf(error) };
      logger.warn("File size validation: stat failed, skipping size check", details);
    }
  }
  return tooLarge;
}

export async function validateImportSourceAvailability({ forceReparse, source }: ImportInput): Promise<void> {
  if (forceReparse) return;
  for (const path of sourcePathsOf(source)) await assertImportSourcePathExists(path);
}

async function assertImportSourcePathExists(path: string): Promise<void> {
  try {
    await stat(findArchive(path)?.zipPath ?? path);
  } catch (error) {
    throw hasErrorCode(error, "ENOENT") ? new ImportSourceStaleError(path) : error;
  }
}

function toPhysicalPath(path: string): string {
  return path.startsWith("system://") ? fromSystemPath(path) : path;
}
