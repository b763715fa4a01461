import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { isWholePackage } from "../../../features/import-v2/packages/newest-package.ts";
import { readOwedPackage } from "../../../features/import-v2/packages/owed-package.ts";
import { highestEventSequence } from "../../../features/import-v2/pipeline/next-event-sequence.ts";
import { RewindError } from "./rewind-errors.ts";
import { type DatastoreLocation, datastoreDirOf } from "./rewind-task.ts";

/**
 * Earlier states are rebuilt from the newest one. Where its package is gone, only the vault knows it, and no longer
 * does once an interrupted import has changed blocks.
 */
export async function requireNewestState(
  vault: WorkerDbClient,
  datastoreId: number,
  location: DatastoreLocation,
): Promise<void> {
  if (!readOwedPackage(vault.db, datastoreId)) return;
  const newest = highestEventSequence(vault, location.datastoreGuid);
  if (await isWholePackage(datastoreDirOf(location), newest)) return;
  throw new RewindError(
    "The last import of this source was interrupted, and what it held before is not known any more. Update it first.",
  );
}
