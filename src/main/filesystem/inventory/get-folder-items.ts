/*
 * Reads the metadata of a folder's direct entries, without going deeper. Failures are logged and
 * cost only what they concern: an unreadable entry is left out, and an unreadable folder gives an
 * empty list. A caller can't tell that from an empty folder except by the log.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { type FileFolderItem, readFileFolderItem } from "../../libs/file-folder-item.ts";
import { mapConcurrently } from "../../libs/map-concurrently.ts";

/**
 * Bounds how many metadata lookups run at a time, however many entries the folder has.
 */
const ENTRIES_AT_ONCE = 32;

const logger = OTelLoggerFactory.getLogger("kestrune.filesystem.inventory");

/** A folder's own entries, without those that can't be read. Whatever is no folder has none. */
export async function getFolderItems(
  folder: string | Pick<FileFolderItem, "path">,
  encoding: BufferEncoding = "utf-8",
): Promise<FileFolderItem[]> {
  const pathInput = typeof folder === "string" ? folder : folder.path;
  // The handler returns nothing, so a failed lookup becomes undefined and ends at the next check.
  const item = await readFileFolderItem(pathInput).catch((error): undefined => {
    logger.warn("Skipping directory path due to metadata lookup failure", { error, pathInput });
  });
  if (!item?.isDirectory) return [];
  const items = await mapConcurrently(await listNames(item.path, encoding), ENTRIES_AT_ONCE, (name) => {
    const itemPath = join(item.path, name);
    return readFileFolderItem(itemPath).catch((error): undefined => {
      logger.warn("Skipping folder item due to metadata lookup failure", { error, itemPath });
    });
  });
  return items.filter((entry) => entry !== undefined);
}

async function listNames(directoryPath: string, encoding: BufferEncoding): Promise<string[]> {
  try {
    // The await is needed: without it, a rejected promise would leave the function past the catch.
    return await readdir(directoryPath, { encoding });
  } catch (error) {
    logger.warn("Skipping directory read due to readdir failure", { error, directoryPath });
    return [];
  }
}
