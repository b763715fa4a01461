import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import {
  recordTypedEvent,
  type TypedEventContext,
  type TypedEventStatistics,
} from "../../../database/vault/events/record-typed-event.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { type OwedPackage, settleOwedPackage } from "../packages/owed-package.ts";
import { deriveDatastoreSourceUri } from "../shared/derive-datastore-source-uri.ts";

/**
 * Records an event whose package is committed, and lets its datastore count as imported. All of it happens or nothing;
 * then the next import of the datastore makes up for it.
 */
export async function recordPackagedEvent(
  vault: WorkerDbClient,
  context: TypedEventContext,
  statistics: TypedEventStatistics,
  owed: Pick<OwedPackage, "isOlderOwed">,
): Promise<void> {
  const { datastoreId } = context.refs;
  // Nobody else uses this thread's connection while the writer of the event waits.
  await vault.execute("BEGIN IMMEDIATE");
  try {
    await recordTypedEvent(vault, context, statistics);
    await activateDatastore(vault, datastoreId);
    await followMovedFolder(vault, context);
    settleOwedPackage(vault.db, datastoreId, owed);
    await vault.execute("COMMIT");
  } catch (error) {
    if (vault.raw.inTransaction) await vault.execute("ROLLBACK");
    throw error;
  }
}

const FOLDERS_IN_USE: readonly string[] = ["filesystem", "markdown", "chromium-bookmarks"];

/** A folder in use is read again, and its files are opened, where it lay at the last import. */
async function followMovedFolder(vault: WorkerDbClient, { input, refs }: TypedEventContext): Promise<void> {
  // What is read anew lies in a copy.
  if (!FOLDERS_IN_USE.includes(input.datasourceName) || input.metadata?.originalSourceUri !== undefined)
    return;
  const folder = deriveDatastoreSourceUri(input.source as ImportSource);
  if (folder === "") return;
  const sql = "UPDATE datastore SET source_uri = ? WHERE _id = ? AND source_domain = ?";
  await vault.execute(sql, [folder, refs.datastoreId, input.datasourceName]);
}

export async function activateDatastore(vault: WorkerDbClient, datastoreId: number): Promise<void> {
  await vault.execute("UPDATE datastore SET status = 'active' WHERE _id = ? AND status = 'pending'", [
    datastoreId,
  ]);
}
