/*
 * Builds an archive from file items by giving each one an entry name relative to a common root,
 * then hands the list to createArchive. An empty list and other thrown errors are logged and
 * passed on.
 */
import { dirname, join, relative, sep } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { createArchive } from "../../services/archive/create-archive.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.interface.zip");

/** Zips files below the folder of the first one, which becomes the top folder inside the archive. */
export async function createZipFromFiles(
  files: readonly FileFolderItem[],
  outputPath: string,
): Promise<string> {
  try {
    const [first] = files;
    if (!first) throw new Error("There are no files to archive");
    // One level above the first file's folder: for /x/photos/a.txt the root is /x and the entry is
    // photos/a.txt.
    const root = dirname(first.directoryPath);
    const sources = files.map(({ path }) => ({
      type: "file" as const,
      path,
      entryData: { name: entryName(root, path) },
    }));
    const { errors, filesAdded, totalBytes } = await createArchive(outputPath, sources);
    // Files that could not be added don't fail the call, so the returned path doesn't promise a
    // complete archive.
    if (errors.length > 0) {
      const errorCount = errors.length;
      logger.warn("Some files failed to add to archive", { outputPath, errorCount, errors });
    }
    logger.info("Created archive", { outputPath, filesAdded: filesAdded.length, totalBytes });
    return outputPath;
  } catch (error) {
    logger.error("Failed to create zip file", { error, outputPath });
    throw error;
  }
}

/** Never climbs above the archive's root. */
function entryName(root: string, path: string): string {
  // A file beside the root gives ../config.txt and is stored as config.txt. On Windows, a path on
  // another drive keeps its drive letter, which is dropped too.
  const segments = relative(root, path).split(sep);
  return join(...segments.filter((segment) => segment !== ".." && !/^[a-z]:$/i.test(segment)));
}
