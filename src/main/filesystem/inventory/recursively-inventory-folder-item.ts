/*
 * Walks a folder tree and writes what it finds to a temporary database. Each folder is listed, its
 * subfolders are visited as far as the gate lets them, and only then are its own entries written.
 * The gate remembers what has been entered for the length of one walk. Indexes follow at the end,
 * and the caller gets a reader over the same writer.
 */
import { realpath, stat } from "node:fs/promises";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { messageOf } from "../../libs/message-of.ts";
import { isInside } from "../guards/is-inside.ts";
import { getFolderIgnoreLists } from "./get-folder-ignore-lists.ts";
import { getFolderItems } from "./get-folder-items.ts";
import { TempDbGeneratorFolderItem } from "./temp-db-generator-folder-item.ts";
import type { TempDbWriterFolderItem } from "./temp-db-writer-folder-item.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.filesystem.inventory");

/** Writes everything below a folder to the writer's database, what lies deepest first. */
export async function recursivelyInventoryFolderItem(
  rootItem: Pick<FileFolderItem, "path">,
  writer: TempDbWriterFolderItem,
  encoding: BufferEncoding = "utf-8",
): Promise<TempDbGeneratorFolderItem> {
  const rootPath = rootItem.path;
  const startedAt = performance.now();
  try {
    const mayEnter = await createFolderGate(rootPath);
    const visit = async (folder: Pick<FileFolderItem, "path">): Promise<void> => {
      const items = await getFolderItems(folder, encoding);
      // One folder at a time, so the gate is never asked twice at once. An entry that may not be
      // entered is still written below: "node_modules" gets a row, its contents get none.
      for (const item of items) if (item.isDirectory && (await mayEnter(item))) await visit(item);
      await writer.writeInSteps(items);
    };
    await visit(rootItem);
    const durationMs = Math.round(performance.now() - startedAt);
    logger.debug("Recursively inventoried folder tree", { durationMs, rootPath });
    // Done after the last row, so that the inserts needn't keep the indexes up to date.
    await writer.createIndexesForDb();
    return new TempDbGeneratorFolderItem(writer);
  } catch (error) {
    const errorMessage = messageOf(error);
    const errorStack = error instanceof Error ? error.stack : undefined;
    logger.error("recursivelyInventoryFolderItem failed", { errorMessage, errorStack, rootPath });
    // The new error keeps the message and carries the first one as its cause.
    throw new Error(errorMessage, { cause: error });
  }
}

/** Lets each folder be entered once, so that links end. Ignored folders are never entered. */
async function createFolderGate(rootPath: string): Promise<(folder: FileFolderItem) => Promise<boolean>> {
  const { FOLDER_NAMES_TO_IGNORE, FOLDER_PATHS_TO_IGNORE } = getFolderIgnoreLists(rootPath);
  const root = await realpath(rootPath);
  // The root counts as entered from the start, so nothing below can lead into it again.
  const entered = new Set([await identityOf(rootPath)]);

  return async ({ name, path, isSymbolicLink }) => {
    // The lists are in lower case, so both comparisons lower their side. With the root "/", "/usr"
    // is skipped on Linux, but "/home/usr" is entered.
    if (FOLDER_PATHS_TO_IGNORE.includes(path.toLowerCase())) return false;
    if (FOLDER_NAMES_TO_IGNORE.includes(name.toLowerCase())) return false;
    try {
      // What lies below the root is met under its own path, and what lies above was not asked for.
      if (isSymbolicLink && overlap(root, await realpath(path))) return false;
      // stat follows links, so a link and its target have the same identity. Of two links to one
      // outside folder, only the first is entered.
      const identity = await identityOf(path);
      if (entered.has(identity)) return false;
      entered.add(identity);
      return true;
    } catch (error) {
      logger.warn("Skipping directory path due to metadata lookup failure", { error, pathInput: path });
      return false;
    }
  };
}

/**
 * With the root "/data", links to "/data/a" and to "/" both overlap, while one to "/mnt/b"
 * doesn't.
 */
function overlap(one: string, other: string): boolean {
  return isInside(one, other) || isInside(other, one);
}

async function identityOf(path: string): Promise<string> {
  // File numbers are unique only within a device, hence the pair. As bigint they stay exact beyond
  // 2^53, where two numbers could otherwise become the same.
  const { dev, ino } = await stat(path, { bigint: true });
  return `${dev}:${ino}`;
}
