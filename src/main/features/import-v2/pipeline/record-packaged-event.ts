import {
  recordTypedEvent,
  type TypedEventContext,
  type TypedEventStatistics,
} from "../../../database/vault/events/record-typed-event.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { type OwedPackage, settleOwedPackage } from "../packages/owed-package.ts";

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
    settleOwedPackage(vault.db, datastoreId, owed);
    await vault.execute("COMMIT");
  } catch (error) {
    if (vault.raw.inTransaction) await vault.execute("ROLLBACK");
    throw error;
  }
}

export async function activateDatastore(vault: WorkerDbClient, datastoreId: number): Promise<void> {
  await vault.execute("UPDATE datastore SET status = 'active' WHERE _id = ? AND status = 'pending'", [
    datastoreId,
  ]);
}
