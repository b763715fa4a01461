/*
 * Builds the long-lived objects that work on datastores and connects them through their
 * constructors. The order of the statements follows the dependencies, since each object must exist
 * before it is handed on. Several are shared on purpose: one `VaultWorker` serves vectors and
 * storage, and one `PackageWorker` serves all that reads packages in threads. The vault worker,
 * the tallies, the pauses and the reconciler access are not returned; they are reachable only
 * through the parts that received them.
 */
import type { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import { VaultWorker } from "../../database/worker/vault-worker.ts";
import { DatastoreService } from "./datastore-service.ts";
import type { DatastoreServices } from "./datastore-services.ts";
import { DatastoreDeletions } from "./deletion/datastore-deletions.ts";
import type { DeletionChannels } from "./deletion/deletion-announcer.ts";
import { KeptFiles } from "./deletion/kept-files.ts";
import { HistoryInspection } from "./inspection/history-inspection.ts";
import { PackageInspection } from "./inspection/package-inspection.ts";
import { DatastoreUpkeep } from "./maintenance/datastore-upkeep.ts";
import { ImportDeferral } from "./maintenance/import-deferral.ts";
import { ReconcilerAccess } from "./maintenance/reconciler-access.ts";
import { VaultStorage } from "./maintenance/vault-storage.ts";
import { PackageWorker } from "./packages/package-worker.ts";
import { StoredResources } from "./packages/stored-resources.ts";
import { SourceReviews } from "./review/source-reviews.ts";
import { AgentRewinds } from "./rewind/agent-rewinds.ts";
import { DatastoreRewinds } from "./rewind/datastore-rewinds.ts";
import { RewindCoordinator } from "./rewind/rewind-coordinator.ts";
import { RewindRecovery } from "./rewind/rewind-recovery.ts";
import { RewindThreads } from "./rewind/rewind-threads.ts";
import { SchedulePauses } from "./rewind/schedule-pauses.ts";
import { StorageUses } from "./storage/storage-uses.ts";
import { CompactionTallies } from "./vectors/compaction-tallies.ts";
import { DatastoreVectors } from "./vectors/datastore-vectors.ts";

/** What works on the datastores from the start to the end of the application. */
export interface DatastoreParts {
  /**
   * The same instance is handed to deletions, rewinds, recovery, upkeep, history and storage uses.
   */
  readonly service: DatastoreService;
  /** Also keeps whatever else changes a datastore as a whole from doing so at the same time. */
  readonly deletions: DatastoreDeletions;
  readonly keptFiles: KeptFiles;
  readonly vectors: DatastoreVectors;
  readonly storage: VaultStorage;
  readonly rewinds: DatastoreRewinds;
  readonly agentRewinds: AgentRewinds;
  readonly rewindRecovery: RewindRecovery;
  readonly rewindThreads: RewindThreads;
  /** What "resources" and "inspection" leave to threads. */
  readonly packageWorker: PackageWorker;
  readonly resources: StoredResources;
  readonly inspection: PackageInspection;
  readonly history: HistoryInspection;
  readonly reviews: SourceReviews;
  readonly storageUses: StorageUses;
  readonly importDeferral: ImportDeferral;
  readonly upkeep: DatastoreUpkeep;
}

/**
 * Each call builds a new set with its own workers and its own `deletions`, so parts from two calls
 * would not guard against each other.
 */
export function assembleDatastoreParts(
  services: DatastoreServices,
  channels: DeletionChannels,
  toasts: ToastPublisher,
): DatastoreParts {
  const service = new DatastoreService(services);
  const worker = new VaultWorker(services);
  const tallies = new CompactionTallies(services);
  // Vectors report their deletions through this callback and need not know the tallies. Upkeep
  // gets the same `tallies` object further down, so it works with what was recorded here.
  const vectors = new DatastoreVectors(services, worker, (vaultId, deletedCount) =>
    tallies.recordVectorCompactionDeletions(vaultId, deletedCount),
  );
  const storage = new VaultStorage(services, worker);
  const packageWorker = new PackageWorker();
  // Later entries win: a channel replaces a service of the same name, and the entries written out
  // below replace both.
  const deletions = new DatastoreDeletions({
    ...services,
    ...channels,
    datastores: service,
    // Wrapped in an arrow function so that the method keeps `vectors` as its `this`; the arguments
    // pass through unchanged.
    cleanupEmbeddingsForDeletedBlocks: (...datastore) =>
      vectors.cleanupEmbeddingsForDeletedBlocks(...datastore),
    cleanupEmbeddingsOfTexts: (...texts) => vectors.cleanupEmbeddingsOfTexts(...texts),
    runDatabaseOptimization: (vaultId) => storage.runDatabaseOptimization(vaultId),
  });
  // Created before recovery, rewinds and upkeep, which all work with these same threads.
  const rewindThreads = new RewindThreads(services, packageWorker);
  // Recovery, rewinds and agent rewinds share this one object, so whatever it remembers about
  // pauses holds for all three.
  const pauses = new SchedulePauses(services.logger);
  const rewindRecovery = new RewindRecovery({
    ...services,
    datastores: service,
    threads: rewindThreads,
    pauses,
  });
  // The `guard` is the very object returned as `deletions`, not a separate lock. The coordinator
  // is created in place because nothing else here uses it.
  const rewinds = new DatastoreRewinds({
    ...services,
    publish: channels.publish,
    datastores: service,
    guard: deletions,
    coordinator: new RewindCoordinator({ threads: rewindThreads, logger: services.logger }),
    pauses,
  });
  const importDeferral = new ImportDeferral(services);
  // Shared by upkeep and the kept files; it is also the only part that receives `toasts`.
  const access = new ReconcilerAccess(services, toasts);
  const upkeep = new DatastoreUpkeep({
    ...services,
    publish: channels.publish,
    datastores: service,
    deletions,
    rewindThreads,
    storage,
    vectors,
    tallies,
    importDeferral,
    access,
  });
  // Parts that no other part depends on are created here. `rewindRecovery.openSteps` is read at
  // this moment, so it has to be available as soon as the constructor of the recovery has run.
  return {
    service,
    deletions,
    keptFiles: new KeptFiles(services, access, packageWorker),
    rewinds,
    agentRewinds: new AgentRewinds({ ...services, rewinds, pauses }),
    rewindRecovery,
    rewindThreads,
    vectors,
    storage,
    packageWorker,
    resources: new StoredResources(services, packageWorker, rewindRecovery.openSteps),
    inspection: new PackageInspection(services, packageWorker),
    history: new HistoryInspection(services, service, packageWorker),
    reviews: new SourceReviews(services, packageWorker),
    storageUses: new StorageUses({ ...services, datastores: service, worker: packageWorker }),
    importDeferral,
    upkeep,
  };
}
