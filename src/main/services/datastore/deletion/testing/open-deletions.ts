import { join } from "node:path";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { WorkerPoolSubsystem } from "../../../../core/workers/worker-pool-subsystem.ts";
import { DatabaseAPI } from "../../../../database/database-api.ts";
import { initializeDatabaseInfrastructure } from "../../../../database/initialize-database-infrastructure.ts";
import { userContext } from "../../../../database/testing/test-contexts.ts";
import { FileAccessInterface } from "../../../../filesystem/access/file-access-interface.ts";
import { VaultStorageAdapter } from "../../../../filesystem/adapters/vault-storage-adapter.ts";
import { QuotaTracker } from "../../../../filesystem/quota/quota-tracker.ts";
import { VFS } from "../../../../filesystem/registry/vfs.ts";
import { bindServices } from "../../../testing/bind-services.ts";
import { DatastoreService } from "../../datastore-service.ts";
import { DatastoreDeletions } from "../datastore-deletions.ts";

export const VAULT = "vault-1a";

const WORKER_SCRIPTS = join(import.meta.dirname, "../../../../../workers");

/** Opens the vault in a folder for deletions, with real worker threads, as a started application does. */
export async function openDeletions(folder: string) {
  // The variable is set for the whole process and `close` does not take it back.
  process.env.TEST_HARNESS = "true"; // Nothing here answers a window.
  OTelLoggerFactory.setLogLevel("error");
  const logger = OTelLoggerFactory.getLogger("kestrune.services.datastore");
  const dbInfra = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
  const eventBus = new CentralEventBus();
  const workerPool = new WorkerPoolSubsystem(eventBus, {
    logger,
    enabledPoolTypes: ["utility"],
    workerBasePath: WORKER_SCRIPTS,
  });
  await workerPool.initialize();
  const vfs = new VFS();
  // Places a vault's files below the folder: `a/b` of the vault `vault-1a` becomes
  // `data/vault-1a/a/b` in there.
  const resolveMany = (vaultId: string, paths: readonly string[]) =>
    paths.map((path) => join(folder, "data", vaultId, path));
  vfs.registerProvider("vault", new VaultStorageAdapter({ resolveMany, requireFolder: async () => {} }));
  bindServices({
    WorkerPoolSubsystem: workerPool,
    SchedulerSubsystem: { getTasksByKind: () => [] },
    FileSystemInfra: {
      vfs,
      eventBus,
      fai: new FileAccessInterface(vfs, eventBus),
      quotaTracker: new QuotaTracker(),
    },
  });

  // Published events, cache invalidations and requests to optimize go into this one list, so their
  // order among each other can be checked as well.
  const events: [type: string, data: Record<string, unknown>][] = [];
  const contextService = { getActiveUserContext: async () => userContext(VAULT) } as never;
  const datastores = new DatastoreService({ logger, dbInfra, contextService, vaultService: {} as never });
  const deletions = new DatastoreDeletions({
    logger,
    dbInfra,
    contextService,
    datastores,
    publish: (type, data) => void events.push([type, data as Record<string, unknown>]),
    publishCacheInvalidation: (change) => void events.push(["invalidate", change]),
    // Embeddings are not cleaned up here, and an optimization is noted but not run. A test that
    // needs their effects will not find them.
    cleanupEmbeddingsForDeletedBlocks: async () => {},
    cleanupEmbeddingsOfTexts: async () => {},
    runDatabaseOptimization: async (vaultId) => void events.push(["optimize", { vaultId }]),
  });
  return {
    api: new DatabaseAPI(userContext(VAULT), dbInfra),
    datastores,
    dbInfra,
    deletions,
    events,
    workerPool,
    // The order goes from the users to what they use: deletions still need workers and connections
    // to finish, so these close after them. The container is emptied last, as a service may be
    // looked up until then.
    async close() {
      await deletions.shutdown();
      await workerPool.shutdown();
      await dbInfra.connectionManager.closeAllConnections();
      dbInfra.quotaEnforcer.destroy();
      DIContainer.getInstance().reset();
    },
  };
}
