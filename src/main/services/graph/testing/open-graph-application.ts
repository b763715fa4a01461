import { randomUUID } from "node:crypto";
import { join } from "node:path";
import Database from "better-sqlite3";
import { onTestFinished, vi } from "vitest";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import type { ServiceToken } from "../../../core/container/service-token.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import { TempDbConsumerRegistry } from "../../augmentation/jobs/temp-db-consumer-registry.ts";
import { startWorkerPool } from "../../embeddings/testing/start-worker-pool.ts";
import { createGraphSubsystem } from "../create-graph-subsystem.ts";
import { loadGraphOperation } from "../load-graph-operation.ts";
import { listRelations } from "./graph-vault.ts";

const VAULT = "vault-1a";
const SINGLETON = { type: "singleton" };
const silent = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} };

type Diff = Readonly<Partial<Record<"added" | "deleted" | "modified", readonly string[]>>>;

/** A vault with a datastore of messages, and all that projects it. Each `start` is a further start of the application. */
export async function openGraphApplication() {
  vi.stubEnv("TEST_HARNESS", "true");
  const infrastructure = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeVaultDatabase(api, VAULT);
  const [folder, dataPath] = [tempFolder(), tempFolder()];
  const vault = () => infrastructure.connectionManager.getConnection(`${VAULT}.db`);
  const datasource = addRow(vault(), "datasource", { name: "imessage" });
  const datastore = addRow(vault(), "datastore", { guid: "messages", datasource, status: "active" });

  const container = DIContainer.getInstance();
  const bind = <Service>(token: ServiceToken<Service>, service: unknown) =>
    container.rebind(token, service as Service, SINGLETON);
  onTestFinished(() => container.reset());
  const eventBus = new CentralEventBus();
  const publish = (type: string, data: object) =>
    eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  const tempDbs = new TempDbConsumerRegistry({ getVaultDatabase: vault, logger: silent });
  bind(ServiceTokens.CentralEventBus, eventBus);
  bind(ServiceTokens.DatabaseInfra, infrastructure);
  bind(ServiceTokens.TempDbConsumerRegistry, tempDbs);
  bind(ServiceTokens.WorkerPoolSubsystem, await startWorkerPool());
  bind(ServiceTokens.VaultSubsystem, {
    getActiveVaultId: () => VAULT,
    isBeingDeleted: () => false,
    getVaultService: () => ({ getVaultInfo: async (id: string) => ({ id, dataPath }) }),
  });

  const start = async (isProjectionEnabled = true) => {
    const augmentation = new AugmentationSubsystem(eventBus, {
      ...{ connectionManager: infrastructure.connectionManager, tempDbs },
      operations: isProjectionEnabled ? [async (host) => loadGraphOperation(host)] : [],
      recovery: { allowGraphProjectionResume: isProjectionEnabled },
      whenReady: async () => {},
    });
    bind(ServiceTokens.AugmentationSubsystem, augmentation);
    await augmentation.initialize();
    const graph = createGraphSubsystem(container, isProjectionEnabled);
    bind(ServiceTokens.GraphSubsystem, graph);
    await graph.initialize();
    const stop = async () => {
      await graph.shutdown();
      await augmentation.shutdown();
    };
    onTestFinished(stop);
    return { stop };
  };

  return {
    ...{ start, tempDbs },
    relations: () => listRelations(vault()),
    listJobs: () => new AugmentationJobRegistry(vault).listJobs(VAULT),
    write(sourceUid: string, sender: string): void {
      const metadata = JSON.stringify({ entity: { type: "Message", properties: { sender } } });
      const { changes } = vault().run(
        "UPDATE block SET metadata = ? WHERE source_uid = ?",
        metadata,
        sourceUid,
      );
      if (changes === 0) addRow(vault(), "block", { source_uid: sourceUid, datastore, metadata });
    },
    remove: (sourceUid: string) => vault().run("DELETE FROM block WHERE source_uid = ?", sourceUid),
    /** Announces the import that has brought these changes. */
    announce(diff: Diff, isUpdate: boolean): string {
      const importId = randomUUID();
      const eventId = addRow(vault(), "event", { guid: importId, type: EVENT_TYPE_IDS.import });
      const names = JSON.stringify({ datastoreName: "messages", datasourceName: "Messages" });
      const event = { event_id: eventId, datastore: null, datastore_guid: "messages", metadata: names };
      addRow(vault(), "event_import", event);
      const tempDbPath = join(folder, `${importId}.sqlite`);
      const statistics = emptyImportStatistics();
      statistics.activity.blocksAdded = leaveDiff(tempDbPath, diff);
      publish(ImportV2EventType.OPERATION_COMPLETED, {
        ...{ importId, vaultId: VAULT, datastoreGuid: "messages", datastoreId: "messages", statistics },
        ...{ datastoreName: "messages", datasourceName: "Messages", tempDbPath, isUpdate, durationMs: 1 },
        ...{ timestamp: Date.now(), correlation: { triggeredBy: "user" } },
      });
      return tempDbPath;
    },
    selectVault: () => publish(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT, dataPath } }),
  };
}

function leaveDiff(path: string, diff: Diff): number {
  const tempDb = new Database(path);
  tempDb.exec("CREATE TABLE diff_result (source_uid TEXT, diff_type TEXT)");
  const rows = Object.entries(diff).flatMap(([type, uids]) => uids.map((uid) => [uid, type]));
  for (const row of rows) tempDb.prepare("INSERT INTO diff_result VALUES (?, ?)").run(row);
  tempDb.close();
  return rows.length;
}
