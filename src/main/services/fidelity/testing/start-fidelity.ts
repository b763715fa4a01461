/*
 * Starts the fidelity analyses on an empty test vault and gives tests the means to drive them. A
 * test can call import, which runs an importer on the given files and returns the data of a
 * completion, and pass that on to analyse, which announces it and waits for the end. The list of
 * events is shared and emptied by analyse, so analyses have to be awaited one after the other.
 */
import { dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { FidelityEventType } from "../../../../../shared/channels/fidelity.ts";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { importInThread } from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { type DatastoreKey, findDatastoreOpenToAi } from "../../datastore/datastore-queries.ts";
import { openTestVault } from "../../testing/open-test-vault.ts";
import { startSubsystem } from "../../testing/start-subsystem.ts";
import { FidelityAnalysisSubsystem } from "../fidelity-analysis-subsystem.ts";

export const VAULT = "vault-1a";

/** Starts the analyses of a user with an empty vault. */
export async function startFidelity() {
  const { contextService, dbInfra, user, vault } = await openTestVault(VAULT);
  const dbPath = dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`);
  const folder = dirname(dbPath);
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  const actions = new ActionRegistry();
  // Needs a running test to attach to, so startFidelity has to be called from within one.
  onTestFinished(() => client.close());
  const parts = {
    dbInfra,
    contextService,
    datastores: {
      // Ignores the vault id it is given, as there is only this one vault to search.
      findDatastoreOpenToAi: async (_: string, key: DatastoreKey) => findDatastoreOpenToAi(vault, key),
    },
    resolveVaultDataPath: async () => folder,
  };
  const { announce, ask, events, subsystem } = await startSubsystem(
    (eventBus) => new FidelityAnalysisSubsystem(eventBus, parts),
    { ActionRegistry: actions },
  );
  const publishCompletion = (data: Record<string, unknown>) =>
    announce(ImportV2EventType.OPERATION_COMPLETED, data);
  return {
    connectionManager: dbInfra.connectionManager,
    actions,
    ask,
    events,
    folder,
    subsystem,
    user,
    vault,
    publish: announce,
    publishCompletion,
    /** Imports a folder with these files, and says what the import would announce. */
    async import(datasourceName: string, files: Readonly<Record<string, string>>) {
      const source = join(folder, "source");
      writeFiles(source, files);
      const { datastoreGuid, eventSequence } = await importInThread(
        { client, folder, dbPath },
        datasourceName,
        source,
      );
      // Despite its name this is the guid of the datastore, not the id of its row.
      const datastoreId = datastoreGuid!;
      // The import id is the same for every call, so a test with several imports has to replace it
      // to keep their results apart.
      return { importId: "import-1", vaultId: VAULT, datastoreId, datasourceName, eventSequence };
    },
    /** What the analysis ends with that follows the completion. */
    async analyse(completed: Record<string, unknown>) {
      // Emptied in place, so that the end of an earlier analysis isn't taken for this one's.
      events.length = 0;
      publishCompletion(completed);
      const { ANALYSIS_COMPLETED, ANALYSIS_FAILED } = FidelityEventType;
      // Completion and failure both end the wait, so a test has to check which data it got. With
      // neither, it fails after 20 seconds.
      return vi.waitUntil(
        () => events.find(([type]) => type === ANALYSIS_COMPLETED || type === ANALYSIS_FAILED)?.[1],
        { timeout: 20_000 },
      );
    },
  };
}
