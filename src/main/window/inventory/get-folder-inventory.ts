import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import { getFolderItems } from "../../filesystem/inventory/get-folder-items.ts";
import { fillInventory, inventoryFolder } from "../../filesystem/inventory/inventory-folder.ts";
import type {
  InventoryWorkerData,
  InventoryWorkerResult,
} from "../../filesystem/inventory/run-inventory-worker.ts";
import { takeAllItems } from "../../filesystem/inventory/take-all-items.ts";
import { TempDbGeneratorFolderItem } from "../../filesystem/inventory/temp-db-generator-folder-item.ts";
import { TempDbWriterFolderItem } from "../../filesystem/inventory/temp-db-writer-folder-item.ts";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { runWorkerThread } from "../main-handles/run-worker-thread.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.interface.folder-inventory");

/**
 * Everything below a folder, as a list or, for trees that don't fit into memory, as a reader. Whoever takes a reader
 * deletes its database in the end: the next inventory would add its rows to it. Importers look through their folders by
 * themselves.
 */
export async function getFolderInventory(
  folderPath: string,
  encoding?: BufferEncoding,
  useWorkerThread?: boolean,
  returnAsGenerator?: false,
): Promise<FileFolderItem[]>;
export async function getFolderInventory(
  folderPath: string,
  encoding: BufferEncoding | undefined,
  useWorkerThread: boolean | undefined,
  returnAsGenerator: true,
): Promise<TempDbGeneratorFolderItem>;
export async function getFolderInventory(
  folderPath: string,
  encoding: BufferEncoding = "utf-8",
  useWorkerThread = false,
  returnAsGenerator = false,
): Promise<FileFolderItem[] | TempDbGeneratorFolderItem> {
  const items = await getFolderItems(folderPath, encoding);
  if (!items.some(({ isDirectory }) => isDirectory)) return returnAsGenerator ? storeItems(items) : items;
  if (useWorkerThread) return inventoryInThread({ folderPath, encoding, returnAsGenerator });

  const startedAt = performance.now();
  const reader = await inventoryFolder(folderPath, encoding);
  const durationMs = Math.round(performance.now() - startedAt);
  logger.debug("Recursive folder inventory completed in current thread", {
    durationMs,
    rootPath: folderPath,
  });
  return returnAsGenerator ? reader : takeAllItems(reader);
}

function storeItems(items: readonly FileFolderItem[]): Promise<TempDbGeneratorFolderItem> {
  return fillInventory(async (writer) => {
    await writer.writeInSteps(items);
    await writer.createIndexesForDb();
    return new TempDbGeneratorFolderItem(writer);
  });
}

async function inventoryInThread(
  dataObj: InventoryWorkerData["dataObj"],
): Promise<FileFolderItem[] | TempDbGeneratorFolderItem> {
  const workerData = { dataObj, isDev: isDevelopmentMode() };
  const result = await runWorkerThread<InventoryWorkerResult>("get-filesystem-recursively", { workerData });
  if (result.recursiveResultsTempDbName) {
    return new TempDbGeneratorFolderItem(new TempDbWriterFolderItem(result.recursiveResultsTempDbName));
  }
  if (result.recursiveResults) return result.recursiveResults;
  logger.error("Worker thread returned null recursive results unexpectedly");
  throw new Error("Worker Thread returned null result when returnAsGenerator was set to false");
}
