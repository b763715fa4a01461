import { readFileFolderItem } from "../../libs/file-folder-item.ts";
import { recursivelyInventoryFolderItem } from "./recursively-inventory-folder-item.ts";
import type { TempDbGeneratorFolderItem } from "./temp-db-generator-folder-item.ts";
import { TempDbWriterFolderItem } from "./temp-db-writer-folder-item.ts";

const INVENTORY_DB_NAME = "temp_fs_inventory";

/** Adds everything below a folder to the inventory database. */
export async function inventoryFolder(
  path: string,
  encoding: BufferEncoding,
): Promise<TempDbGeneratorFolderItem> {
  const root = await readFileFolderItem(path);
  return fillInventory((writer) => recursivelyInventoryFolderItem(root, writer, encoding));
}

/** Opens the inventory database to be filled. */
export async function fillInventory<Result>(
  fill: (writer: TempDbWriterFolderItem) => Promise<Result>,
): Promise<Result> {
  const writer = new TempDbWriterFolderItem(INVENTORY_DB_NAME);
  try {
    return await fill(writer);
  } catch (error) {
    // The next inventory would add its rows to those of half a folder.
    await writer.dbFileDelete().catch(() => {});
    throw error;
  }
}
