import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { recoverInterruptedRun } from "./recover-interrupted-run.ts";

export interface DatastoreRecovery {
  readonly vaultId: string;
  readonly vaultPath: string;
  readonly databasePath: string;
  readonly datastoreGuid: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.recovery");

/** Ends or undoes what an interrupted import has left, without a new one. To be called in a thread. */
export async function recoverDatastore({
  databasePath,
  datastoreGuid,
  ...executionContext
}: DatastoreRecovery) {
  const vault = new WorkerDbClient({ dbPath: databasePath });
  await vault.connect();
  try {
    await recoverInterruptedRun({ input: {}, executionContext, logger }, vault, datastoreGuid);
  } finally {
    await vault.close();
  }
}
