import { existsSync } from "node:fs";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { IS_EMPTY_FAILURE } from "../../../database/storage/is-empty-failure.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { releaseLockOfEndedThread } from "../packages/datastore-write-lock.ts";
import { settleOwedPackage } from "../packages/owed-package.ts";
import { datastoreFolder, type ImportVault } from "./import-vaults.ts";
import { recoverInThread } from "./recovery/recover-in-thread.ts";
import { runPackageTask } from "./run-package-task.ts";
import { sweepPendingDatastore } from "./sweep-pending-datastore.ts";

/** An import, and the datastore that it was to fill. */
export interface EndedImport {
  readonly importId: string;
  readonly datastoreGuid: string;
}

/** Ends or undoes what an import was doing to its datastore's folder when its thread was ended. */
export async function settleDatastoreFolder(
  vault: ImportVault,
  { importId, datastoreGuid }: EndedImport,
  logger: NamedLogger,
): Promise<void> {
  const datastoreDir = datastoreFolder(vault, datastoreGuid);
  if (!existsSync(datastoreDir)) return;
  try {
    await releaseLockOfEndedThread(datastoreDir, importId);
    await runPackageTask("reconcileDatastoreCommitJournals", datastoreDir);
  } catch (error) {
    const details = { importId, error: messageOf(error) };
    logger.warn("The datastore's folder stays as the import has left it", details);
  }
}

/** Only a pending datastore becomes active by an import, and one whose first import has failed is to be no exception. */
export async function readmitFailedDatastore(vault: ImportVault, datastoreGuid: string): Promise<void> {
  await writeWithoutStalling(vault.connect, (connection) =>
    connection.run(
      `UPDATE datastore SET status = 'pending' WHERE guid = ? AND ${IS_EMPTY_FAILURE}`,
      datastoreGuid,
    ),
  );
}

/**
 * Lets the repetition of a first import begin with an empty datastore, unless it turns out that the earlier one had
 * brought everything. To be called in the import's turn.
 */
export async function clearInterruptedImport(
  vault: ImportVault,
  datastoreGuid: string,
  shouldAbort: () => boolean,
): Promise<void> {
  const findFilled = () =>
    vault.connect().get<{ id: number }>(
      `SELECT _id AS id FROM datastore WHERE guid = ? AND status = 'pending'
         AND EXISTS (SELECT 1 FROM block WHERE block.datastore = datastore._id)`,
      datastoreGuid,
    );
  if (!findFilled()) return;
  await recoverInThread(vault, datastoreGuid);
  const datastore = findFilled();
  if (datastore) await sweepPendingDatastore(vault.id, datastore.id, shouldAbort);
}

/**
 * Removes what a first import without success has left in the vault, so that no search finds it. Gives the datastore's
 * id if there was one; those that had content before stay as they are.
 */
export async function discardUnfinishedImport(
  vault: ImportVault,
  ended: EndedImport,
  logger: NamedLogger,
  shouldAbort: () => boolean,
): Promise<number | undefined> {
  const { importId } = ended;
  try {
    const datastore = await writeWithoutStalling(vault.connect, (connection) =>
      findUnfinishedDatastore(connection, ended),
    );
    if (!datastore) return undefined;
    await sweepPendingDatastore(vault.id, datastore.id, shouldAbort);
    await writeWithoutStalling(vault.connect, (connection) =>
      connection.run(
        "UPDATE datastore SET status = 'failed' WHERE _id = ? AND status = 'pending'",
        datastore.id,
      ),
    );
    return datastore.id;
  } catch (error) {
    // The drive may be full. The datastore stays pending, and the next start tries again.
    logger.warn("What the import has left could not be removed", { importId, error: messageOf(error) });
    return undefined;
  }
}

/** Its first import may have got as far as to activate it, and have been told as cancelled all the same. */
function findUnfinishedDatastore(
  connection: QueryConnection,
  { importId, datastoreGuid }: EndedImport,
): { id: number } | undefined {
  const datastore = connection.get<{ id: number; status: string }>(
    `SELECT _id AS id, status FROM datastore
     WHERE guid = ? AND (status = 'pending' OR status = 'active' AND EXISTS (
       SELECT 1 FROM event JOIN event_type ON event_type._id = event.type
       WHERE event.guid = ? AND event_type.type = 'import'
     ))`,
    datastoreGuid,
    importId,
  );
  if (datastore?.status === "active") {
    connection.run("UPDATE datastore SET status = 'pending' WHERE _id = ?", datastore.id);
    // Its package holds the blocks that go now.
    settleOwedPackage(connection, datastore.id, { isOlderOwed: true });
  }
  return datastore;
}
