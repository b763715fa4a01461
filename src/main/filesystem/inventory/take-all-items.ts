/*
 * Moves an inventory from its temporary database into an array, with pauses that let the thread do
 * other work.
 */
import { setImmediate } from "node:timers/promises";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import type { TempDbGeneratorFolderItem } from "./temp-db-generator-folder-item.ts";

const ITEMS_AT_ONCE = 1000;

/** Reads the whole inventory and deletes its database, which nobody else can reach. */
export async function takeAllItems(reader: TempDbGeneratorFolderItem): Promise<FileFolderItem[]> {
  const items: FileFolderItem[] = [];
  for (const item of reader.getIterator()) {
    items.push(item);
    // After 1000, 2000 and so on items, the event loop gets a turn, as the iterator itself is
    // synchronous.
    if (items.length % ITEMS_AT_ONCE === 0) await setImmediate();
  }
  // Comes after the last row has been read. A failure costs only a warning, since the items are
  // already complete.
  await reader.tempDbWriter.dbFileDelete().catch((error) => {
    const logger = OTelLoggerFactory.getLogger("kestrune.filesystem.inventory");
    logger.warn("The inventory's database stays, and so do its rows", { error });
  });
  return items;
}
