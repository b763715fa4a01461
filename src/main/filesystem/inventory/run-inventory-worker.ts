/*
 * Sets up the application's facade in a worker thread, takes the inventory of one folder and
 * returns either the items or the name of the database that holds them.
 */
import { initializeAppFacade, type WorkerFacadeConfig } from "../../core/platform/app-facade.ts";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { inventoryFolder } from "./inventory-folder.ts";
import { takeAllItems } from "./take-all-items.ts";

export interface InventoryWorkerData {
  readonly dataObj: {
    readonly folderPath: string;
    readonly encoding: BufferEncoding;
    /**
     * Chooses the result: true leaves the rows in the database, false loads them all into memory
     * and deletes it.
     */
    readonly returnAsGenerator: boolean;
  };
  readonly isDev: boolean;
  readonly shellFacadeConfig: WorkerFacadeConfig;
}

/**
 * Exactly one of the two fields is set.
 */
export interface InventoryWorkerResult {
  readonly recursiveResults?: FileFolderItem[];
  /** The database that holds the results instead. */
  readonly recursiveResultsTempDbName?: string;
}

/** The work of the thread that takes an inventory. */
export async function runInventoryWorker({
  dataObj,
  shellFacadeConfig,
}: InventoryWorkerData): Promise<InventoryWorkerResult> {
  await initializeAppFacade(shellFacadeConfig);
  const reader = await inventoryFolder(dataObj.folderPath, dataObj.encoding);
  if (!dataObj.returnAsGenerator) return { recursiveResults: await takeAllItems(reader) };
  // Closes this thread's connection before the name is handed over. From then on, the database is
  // the receiver's to open and delete.
  reader.tempDbWriter.dbClose();
  return { recursiveResultsTempDbName: reader.tempDbWriter.tempDbName };
}
