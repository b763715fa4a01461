import { dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { FidelityEventType } from "../../../../../shared/channels/fidelity.ts";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { importInThread } from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { findDatastoreOpenToAi } from "../../datastore/datastore-queries.ts";
import { FidelityAnalysisSubsystem } from "../fidelity-analysis-subsystem.ts";

export const VAULT = "vault-1a";

/** Starts the analyses of a user with an empty vault. */
export async function startFidelity() {
  vi.stubEnv("TEST_HARNESS", "true");
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const dbPath = dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`);
  const folder = dirname(dbPath);
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  const user = userContext(VAULT);
  const actions = new ActionRegistry();
  const container = DIContainer.getInstance();
  container.bind(ServiceTokens.ActionRegistry, actions, { type: "singleton" });

  const eventBus = new CentralEventBus();
  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (/^(?:fidelity|operation):/.test(type)) events.push([type, data as Record<string, unknown>]);
  });
  const subsystem = new FidelityAnalysisSubsystem(eventBus, {
    dbInfra,
    contextService: { getActiveUserContext: async () => user },
    datastores: { findDatastoreOpenToAi: async (_, key) => findDatastoreOpenToAi(vault, key) },
    resolveVaultDataPath: async () => folder,
  });
  await subsystem.initialize();
  onTestFinished(async () => {
    await subsystem.shutdown();
    await client.close();
    container.reset();
  });

  const publish = (type: string, data: Record<string, unknown>) =>
    eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  const publishCompletion = (data: Record<string, unknown>) =>
    publish(ImportV2EventType.OPERATION_COMPLETED, data);
  return {
    connectionManager: dbInfra.connectionManager,
    actions,
    events,
    folder,
    subsystem,
    user,
    vault,
    publish,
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
      const datastoreId = datastoreGuid!;
      return { importId: "import-1", vaultId: VAULT, datastoreId, datasourceName, eventSequence };
    },
    /** What the analysis ends with that follows the completion. */
    async analyse(completed: Record<string, unknown>) {
      events.length = 0;
      publishCompletion(completed);
      const { ANALYSIS_COMPLETED, ANALYSIS_FAILED } = FidelityEventType;
      return vi.waitUntil(
        () => events.find(([type]) => type === ANALYSIS_COMPLETED || type === ANALYSIS_FAILED)?.[1],
        { timeout: 20_000 },
      );
    },
    /** What the window gets. */
    async ask(channel: string, request: object) {
      const answer = (await subsystem.handleIpcRequest(channel, request)) as { data?: unknown };
      return "data" in answer ? answer.data : answer;
    },
  };
}
