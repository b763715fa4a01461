import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { importInThread } from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { VAULT_MANIFEST_FILENAME } from "../../../filesystem/vaults/vault-manifest-filename.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import { TempDbConsumerRegistry } from "../../augmentation/jobs/temp-db-consumer-registry.ts";
import { PackageWorker } from "../../datastore/packages/package-worker.ts";
import { DatastoreRewinds, type DatastoreRewindsServices } from "../../datastore/rewind/datastore-rewinds.ts";
import { RewindCoordinator } from "../../datastore/rewind/rewind-coordinator.ts";
import { RewindThreads } from "../../datastore/rewind/rewind-threads.ts";
import { startWorkerPool } from "../../embeddings/testing/start-worker-pool.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { createGraphSubsystem } from "../create-graph-subsystem.ts";
import { loadGraphOperation } from "../load-graph-operation.ts";
import { listRelations } from "./graph-vault.ts";

const VAULT_ID = "vault-1a";
const logger = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} };

/** A vault of notes, and all that projects it. Each `start` is a further start of the application. */
export async function openGraphApplication() {
  vi.stubEnv("TEST_HARNESS", "true");
  const database = tempInfrastructure({}, VAULT_ID);
  const { connectionManager } = database;
  await initializeVaultDatabase(new DatabaseAPI(appContext(), database), VAULT_ID);
  const dataPath = tempFolder();
  writeFileSync(join(dataPath, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: VAULT_ID }));
  const names = vaultDatabaseNames(VAULT_ID);
  const dbPath = connectionManager.getDatabasePath(names.blocks);
  const vault = () => connectionManager.getConnection(names.blocks);
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  onTestFinished(() => client.close());

  const container = DIContainer.getInstance();
  onTestFinished(() => container.reset());
  const eventBus = new CentralEventBus();
  const publish = (type: string, data: object) =>
    eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  const tempDbs = new TempDbConsumerRegistry({ getVaultDatabase: vault, logger });
  bindServices({
    CentralEventBus: eventBus,
    DatabaseInfra: database,
    TempDbConsumerRegistry: tempDbs,
    WorkerPoolSubsystem: await startWorkerPool(),
    VaultSubsystem: {
      getActiveVaultId: () => VAULT_ID,
      isBeingDeleted: () => false,
      getVaultService: () => ({
        getVaultInfo: async (id: string) => ({ id, dataPath, databasePath: dbPath }),
      }),
    },
  });
  const source = join(dataPath, "notes");
  mkdirSync(source);
  let datastoreGuid: string | undefined;

  return {
    tempDbs,
    async start(isProjectionEnabled = true) {
      vi.stubEnv("KESTRUNE_GRAPH_PROJECTION_ENABLED", String(isProjectionEnabled));
      const augmentation = new AugmentationSubsystem(eventBus, {
        connectionManager,
        tempDbs,
        operations: isProjectionEnabled ? [async (host) => loadGraphOperation(host)] : [],
        recovery: { allowGraphProjectionResume: isProjectionEnabled },
        whenReady: async () => {},
      });
      bindServices({ AugmentationSubsystem: augmentation });
      await augmentation.initialize();
      const graph = createGraphSubsystem(container, isProjectionEnabled);
      bindServices({ GraphSubsystem: graph });
      await graph.initialize();
      const stop = async () => {
        await graph.shutdown();
        await augmentation.shutdown();
      };
      onTestFinished(stop);
      return { stop };
    },
    /** Imports a folder of notes, or brings it up to date. A note without a text goes. Answers the import's id. */
    async importNotes(notes: Readonly<Record<string, string | null>>): Promise<string> {
      for (const [name, text] of Object.entries(notes)) {
        if (text === null) rmSync(join(source, `${name}.md`));
        else writeFileSync(join(source, `${name}.md`), text);
      }
      const isUpdate = datastoreGuid !== undefined;
      const place = { id: VAULT_ID, client, folder: dataPath, dbPath };
      const { tempDbPath, ...result } = await importInThread(place, "markdown", source, datastoreGuid);
      datastoreGuid = result.datastoreGuid!;
      const importId = basename(tempDbPath, ".sqlite");
      const { OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED } = ImportV2EventType;
      publish(isUpdate ? UPDATE_OPERATION_COMPLETED : OPERATION_COMPLETED, {
        importId,
        vaultId: VAULT_ID,
        isUpdate,
        tempDbPath,
        datastoreId: datastoreGuid,
        datastoreGuid,
        datastoreName: "Notes",
        datasourceName: "markdown",
        statistics: result.statistics,
        durationMs: 1,
        timestamp: Date.now(),
        correlation: { triggeredBy: "user" },
      });
      return importId;
    },
    /** As once a day has passed in which nobody could read them. */
    removeTempDbs(): void {
      vault().run("DELETE FROM tempdb_registration");
    },
    /** Takes the notes back to the state after an earlier import. */
    async rewind(targetSequence: number): Promise<void> {
      const threads = new PackageWorker();
      const services = { logger, dbInfra: database } as unknown as DatastoreRewindsServices;
      const coordinator = new RewindCoordinator({ logger, threads: new RewindThreads(services, threads) });
      const place = { id: VAULT_ID, path: dataPath, databasePath: dbPath } as UserVault;
      const outcome = await coordinator.rewind(place, { datastoreGuid: datastoreGuid!, targetSequence });
      await threads.shutdown();
      if (outcome.status !== "completed") throw new Error(`The notes stay as they are: ${outcome.status}`);
      const rewinds = new DatastoreRewinds(services);
      await rewinds.triggerRewindReaugmentation(VAULT_ID, datastoreGuid!, outcome);
    },
    /** As in a vault that is older than its graph. */
    dropGraph(): void {
      for (const table of ["relation_assertion", "canonical_entity"]) vault().run(`DELETE FROM ${table}`);
      vault().run("DELETE FROM vault_settings WHERE key <> 'vault_salt'");
    },
    selectVault: () => publish(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT_ID, dataPath } }),
    relations: () => listRelations(vault()),
    async waitForJobs(count: number): Promise<void> {
      const list = () => new AugmentationJobRegistry(vault).listJobs(VAULT_ID);
      const expected = Array.from({ length: count }, () => ({ status: "completed", failedTasks: 0 }));
      await vi.waitFor(
        () => {
          const found = list().map(({ status, failedTasks }) => ({ status, failedTasks }));
          if (JSON.stringify(found) !== JSON.stringify(expected)) throw new Error(JSON.stringify(found));
        },
        { timeout: 25_000, interval: 50 },
      );
    },
  };
}
