// Also used by processes that tests kill, which can't load the test runner.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { initializeDatabaseInfrastructure } from "../../../database/initialize-database-infrastructure.ts";
import { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { VAULT_MANIFEST_FILENAME } from "../../../filesystem/vaults/vault-manifest-filename.ts";
import { FakeRequestHub } from "../../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { AugmentationSubsystem } from "../../augmentation/augmentation-subsystem.ts";
import { TempDbConsumerRegistry } from "../../augmentation/jobs/temp-db-consumer-registry.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { createVectorProvider } from "../../vectors/create-vector-provider.ts";
import { createVectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { VectorProviderSelection } from "../../vectors/vector-provider-selection.ts";
import { loadEmbeddingOperation } from "../operation/load-embedding-operation.ts";
import type { EmbeddingCoverageParts } from "../operation/read-embedding-coverage.ts";

/**
 * Settings and flags are kept under this id. open-embedded-vault.ts adds the same user to the
 * actors database, so the two must go on sharing this constant.
 */
export const USER_ID = "ada";

const silent = { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} };

/** What embeds texts, put together as the application does it, over the databases of a folder. */
export class EmbeddingApplication {
  readonly eventBus = new CentralEventBus();
  readonly database;
  readonly vectorInfra;
  readonly settings: SettingsStorage;
  readonly augmentation: AugmentationSubsystem;
  /** Of whichever service. */
  key: string | null = "secret";
  /**
   * Both methods of the bound EncryptionService read this at each call, so a test can lock or open
   * the keyring while the application runs.
   */
  isKeyringOpen = true;
  /** By id. */
  unfinishedImports: readonly string[] = [];
  readonly #workerPool: WorkerPoolSubsystem;
  /**
   * Filled through the callback that loadEmbeddingOperation gets, and emptied by stop().
   */
  readonly #stops: (() => Promise<void>)[] = [];

  /**
   * Puts the parts together without starting them; the workers and the augmentation come up in
   * start(). The data folder has to exist already, since the manifest is written straight into it.
   */
  constructor(
    folder: string,
    vaultId: string,
    dataPath: string,
    kind: VectorProviderSelection["kind"] = "lancedb",
  ) {
    // The shell belongs to the whole process, and stop() takes it back. Only requests is filled
    // in, so code that reads anything else of the shell gets undefined.
    providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
    OTelLoggerFactory.setLogLevel("error");
    // One folder serves as both paths, so a test has a single place for its databases.
    this.database = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
    this.settings = new SettingsStorage(this.database);
    const { connectionManager } = this.database;
    const databasePath = connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).blocks);
    writeFileSync(join(dataPath, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId }));
    const { eventBus } = this;
    const logger = OTelLoggerFactory.getLogger("kestrune.test.worker-pool");
    this.#workerPool = new WorkerPoolSubsystem(eventBus, { logger });
    const provider = createVectorProvider({ kind, connectionManager });
    this.vectorInfra = createVectorInfrastructure({ provider, eventBus });
    this.vectorInfra.markReady();
    // Asks the manager at each use instead of holding on to a connection, because a rebuild in
    // open-embedded-vault.ts closes the one to this database.
    const getVaultDatabase = () => connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
    this.augmentation = new AugmentationSubsystem(eventBus, {
      connectionManager,
      tempDbs: new TempDbConsumerRegistry({ getVaultDatabase, logger: silent }),
      operations: [(host) => loadEmbeddingOperation(host, (stop) => this.#stops.push(stop))],
      whenReady: async () => {},
    });
    // The container is shared by the whole process. Without the reset, bindings of an earlier
    // application could remain beside the ones made here.
    DIContainer.getInstance().reset();
    // The settings, imports, key and keyring are handed out by closures over this object. A field
    // changed after construction therefore shows at the next call, with no need to bind again.
    bindServices({
      CentralEventBus: eventBus,
      DatabaseInfra: this.database,
      WorkerPoolSubsystem: this.#workerPool,
      VectorInfrastructure: this.vectorInfra,
      AugmentationSubsystem: this.augmentation,
      SettingsSubsystem: { getStorage: () => this.settings },
      ImportV2Subsystem: { listUnfinishedIds: () => this.unfinishedImports },
      SecretStore: { retrieveSecret: () => this.key },
      EncryptionService: {
        isEncryptionAvailable: () => this.isKeyringOpen,
        openSilently: async () => this.isKeyringOpen,
      },
      VaultSubsystem: {
        getActiveVaultId: () => vaultId,
        isBeingDeleted: () => false,
        getVaultService: () => ({ getVaultInfo: async () => ({ id: vaultId, dataPath, databasePath }) }),
      },
    });
  }

  /**
   * A new object at each read, though over the same subsystems. Besides the coverage, a rebuild
   * uses it to drop the vector collections.
   */
  get coverageParts(): EmbeddingCoverageParts {
    return {
      workerPool: this.#workerPool,
      vectorInfra: this.vectorInfra,
      flags: getFlagCache(),
      connectionManager: this.database.connectionManager,
      settingsStorage: this.settings,
    };
  }

  /**
   * The order matters: when the augmentation is initialized, the workers are up and the user's
   * flags are in the cache. Settings stored before this call are the ones the prefetch finds.
   */
  async start(): Promise<void> {
    await this.#workerPool.initialize();
    await getFlagCache().prefetch(USER_ID, this.settings);
    await this.augmentation.initialize();
  }

  /**
   * Goes from the users of a resource to the resource: first the operation's own stops, then the
   * augmentation, then the workers, and only then the database connections they may still need.
   */
  async stop(): Promise<void> {
    // splice(0) empties the list while handing over its contents, so a second stop() doesn't run
    // the same callbacks again. They run one after the other.
    for (const stop of this.#stops.splice(0)) await stop();
    await this.augmentation.shutdown();
    await this.#workerPool.shutdown();
    await this.database.connectionManager.closeAllConnections();
    this.database.quotaEnforcer.destroy();
    DIContainer.getInstance().reset();
    providePlatformShell(undefined);
  }
}
