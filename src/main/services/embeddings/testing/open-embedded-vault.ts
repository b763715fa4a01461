import { mkdirSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { ImportV2EventType } from "../../../../../shared/channels/import.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import type { ImportCompleted } from "../../../../../shared/imports/import-events.ts";
import type { FeatureFlags } from "../../../../../shared/settings/feature-flags.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { createBusEvent } from "../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { addUser, tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { importInThread } from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { AugmentationJobRegistry } from "../../augmentation/jobs/augmentation-job-registry.ts";
import { TempDbConsumerRegistry } from "../../augmentation/jobs/temp-db-consumer-registry.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { createVectorProvider } from "../../vectors/create-vector-provider.ts";
import { LanceDBProvider } from "../../vectors/lancedb/lance-db-provider.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import { createVectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import { loadEmbeddingOperation } from "../operation/load-embedding-operation.ts";
import { startWorkerPool } from "./start-worker-pool.ts";

const VAULT_ID = "vault-7b0c5a52-3d0e-4f4c-9f0a-2f6f8f1f3c11";
const USER_ID = "ada";
const SINGLETON = { type: "singleton" };
const silent = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} };

/** A user's vault with all that embeds its texts, from the import to the vectors. */
export async function openEmbeddedVault() {
  const container = DIContainer.getInstance();
  container.reset();
  const { infra: database } = await tempActorsDatabase();
  const { connectionManager } = database;
  const names = vaultDatabaseNames(VAULT_ID);
  const dbPath = connectionManager.getDatabasePath(names.blocks);
  mkdirSync(dirname(dbPath), { recursive: true });
  const api = new DatabaseAPI(appContext(), database);
  addUser(api, USER_ID, true);
  await initializeVaultDatabase(api, VAULT_ID);
  const folder = tempFolder();
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  onTestFinished(() => client.close());

  const eventBus = new CentralEventBus();
  const workerPool = await startWorkerPool();
  const settings = new SettingsStorage(database);
  let key: string | null = "secret";
  let isKeyringOpen = true;
  const bind = (token: object, service: object) =>
    container.rebind(token as never, service as never, SINGLETON);
  bind(ServiceTokens.CentralEventBus, eventBus);
  bind(ServiceTokens.DatabaseInfra, database);
  bind(ServiceTokens.WorkerPoolSubsystem, workerPool);
  bind(ServiceTokens.SettingsSubsystem, { getStorage: () => settings });
  bind(ServiceTokens.SecretStore, { retrieveSecret: () => key });
  bind(ServiceTokens.EncryptionService, { isEncryptionAvailable: () => isKeyringOpen });
  bind(ServiceTokens.VaultSubsystem, {
    getActiveVaultId: () => VAULT_ID,
    isBeingDeleted: () => false,
    getVaultService: () => ({ getVaultInfo: async () => ({ id: VAULT_ID, dataPath: folder }) }),
  });
  const provider = createVectorProvider({ kind: "lancedb", connectionManager });
  const vectorInfra = createVectorInfrastructure({ provider, eventBus });
  vectorInfra.markReady();
  bind(ServiceTokens.VectorInfrastructure, vectorInfra);
  onTestFinished(() => container.reset());

  const publish = (type: string, data: object) =>
    eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  const getVaultDatabase = () => connectionManager.getConnection(names.blocks);

  /** Like a further start of the application. Gives what ends it. */
  const start = async () => {
    const tempDbs = new TempDbConsumerRegistry({ getVaultDatabase, logger: silent });
    const stops: (() => Promise<void>)[] = [];
    const augmentation = new AugmentationSubsystem(eventBus, {
      ...{ connectionManager, tempDbs },
      operations: [(host) => loadEmbeddingOperation(host, (stop) => stops.push(stop))],
      whenReady: async () => {},
    });
    bind(ServiceTokens.AugmentationSubsystem, augmentation);
    await augmentation.initialize();
    const stop = async () => {
      for (const each of stops.splice(0)) await each();
      await augmentation.shutdown();
    };
    onTestFinished(stop);
    return stop;
  };

  const source = join(folder, "notes");
  mkdirSync(source);
  let datastoreId: string | undefined;

  return {
    ...{ start, publish, workerPool, settings, connectionManager },
    vaultId: VAULT_ID,
    jobs: new AugmentationJobRegistry(getVaultDatabase),
    /** What the user switches on, and which service they choose. */
    async choose(flags: FeatureFlags, preferences: Readonly<Record<string, unknown>> = {}) {
      await settings.updateUserSettings(
        USER_ID,
        { featureFlags: flags, preferences },
        { bypassReservedKeyCheck: true },
      );
      getFlagCache().update(USER_ID, flags);
      publish("embedding:model-chosen", {});
    },
    setKey(value: string | null): void {
      key = value;
      publish("secret:stored", {});
    },
    setKeyringOpen(isOpen: boolean): void {
      isKeyringOpen = isOpen;
    },
    selectVault: () => publish(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT_ID, dataPath: folder } }),
    /** Imports a folder of notes, or brings it up to date. Empty notes are removed. */
    async importNotes(notes: Readonly<Record<string, string>>): Promise<void> {
      for (const [name, text] of Object.entries(notes)) writeFileSync(join(source, `${name}.md`), text);
      const isUpdate = datastoreId !== undefined;
      const result = await importInThread({ client, folder, dbPath }, "markdown", source, datastoreId);
      datastoreId = result.datastoreGuid!;
      const completion: ImportCompleted = {
        importId: basename(result.tempDbPath, ".sqlite"),
        ...{ vaultId: VAULT_ID, datastoreId, datastoreGuid: datastoreId, isUpdate },
        ...{ datastoreName: "Notes", datasourceName: "markdown", statistics: result.statistics },
        ...{ tempDbPath: result.tempDbPath, durationMs: 1, timestamp: Date.now() },
        correlation: { triggeredBy: "user" },
      };
      const { OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED } = ImportV2EventType;
      publish(isUpdate ? UPDATE_OPERATION_COMPLETED : OPERATION_COMPLETED, completion);
    },
    blocksWithText: () =>
      getVaultDatabase()
        .all<{ uid: string }>(
          "SELECT source_uid AS uid FROM block WHERE trim(content) <> '' OR trim(annotations_text) <> '' ORDER BY 1",
        )
        .map(({ uid }) => uid),
    /** The texts in the vector store by their blocks. Fails when a block has two. */
    async readVectors(dimensions = 768): Promise<Map<string, string>> {
      const store = new LanceDBProvider({ rootPath: resolveLanceDbRootPath(connectionManager, VAULT_ID) });
      await store.connect();
      try {
        const name = vectorInfra.collectionManager.resolve(VAULT_ID, "blocks");
        if (!(await store.getCollection(name))) return new Map();
        const rows = await store.query(name, {
          vaultId: VAULT_ID,
          embedding: [1, ...Array<number>(dimensions - 1).fill(0)],
          nResults: 10_000,
        });
        const texts = new Map(rows.map(({ metadata, document = "" }) => [metadata.blockId, document]));
        if (texts.size < rows.length) throw new Error("A block has several vectors");
        return new Map([...texts].sort(([a], [b]) => (a < b ? -1 : 1)));
      } finally {
        await store.disconnect();
      }
    },
  };
}

export type EmbeddedVault = Awaited<ReturnType<typeof openEmbeddedVault>>;

export async function waitForJobs(vault: EmbeddedVault, count: number, status = "completed") {
  await vi.waitFor(
    () => {
      const statuses = vault.jobs.listJobs(vault.vaultId).map((job) => job.status);
      if (statuses.filter((each) => each === status).length < count) throw new Error(statuses.join(", "));
    },
    { timeout: 60_000, interval: 50 },
  );
}
