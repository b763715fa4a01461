import { readFileFolderItem } from "../../libs/file-folder-item.ts";
import { recursivelyInventoryFolderItem } from "./recursively-inventory-folder-item.ts";
import type { TempDbGeneratorFolderItem } from "./temp-db-generator-folder-item.ts";
import { TempDbWriterFolderItem } from "./temp-db-writer-folder-item.ts";

export const INVENTORY_DB_NAME = "temp_fs_inventory";

/** Adds everything below a folder to the inventory database. */
export async function inventoryFolder(
  path: string,
  encoding: BufferEncoding,
): Promise<TempDbGeneratorFolderItem> {
  const root = await readFileFolderItem(path);
  const writer = new TempDbWriterFolderItem(INVENTORY_DB_NAME);
  try {
    return await recursivelyInventoryFolderItem(root, writer, encoding);
  } catch (error) {
    writer.dbClose();
    throw error;
  }
}
