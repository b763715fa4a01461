import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { removeForgottenFiles } from "../../../core/platform/remove-forgotten-files.ts";
import { createTempDbGuard } from "../../../database/vault/awaited-temp-dbs.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ImportFolders } from "../framework/import-folders.ts";
import { TempDbManager } from "../framework/temp-db-manager.ts";
import { ActiveImports } from "./active-imports.ts";
import { ImportAnnouncer, type PublishEvent } from "./import-announcer.ts";
import { ImportCanceller } from "./import-canceller.ts";
import { ImportDispatcher, type ImportLimits } from "./import-dispatcher.ts";
import { ImportIntake } from "./import-intake.ts";
import { ImportPipeline } from "./import-pipeline.ts";
import { ImportPower } from "./import-power.ts";
import { ImportWorkerExecutor } from "./import-worker-executor.ts";
import { PerFileBatches } from "./per-file-batches.ts";
import { discardFailedImport } from "./recovery/discard-failed-import.ts";
import { InterruptedImportRetries } from "./recovery/interrupted-import-retries.ts";
import { VaultRecovery } from "./recovery/vault-recovery.ts";
import { DatastoreReprocessor } from "./reprocess/datastore-reprocessor.ts";
import { ReprocessFolders } from "./reprocess/reprocess-folders.ts";
import { serializeWorkerError } from "./worker-execution-error.ts";

export interface ImportPartsOptions {
  readonly tempDir: string;
  readonly workerScript: string | undefined;
  readonly limits: ImportLimits;
  readonly logger: NamedLogger;
  readonly publish: PublishEvent;
}

/** What works on the imports from the start to the end of the application. */
export interface ImportParts {
  readonly imports: ActiveImports;
  readonly intake: ImportIntake;
  readonly reprocessor: DatastoreReprocessor;
  readonly retries: InterruptedImportRetries;
  readonly canceller: ImportCanceller;
  readonly power: ImportPower;
  readonly recovery: VaultRecovery;
  /** Cuts off what still runs. The next start tells of it. */
  readonly shutdown: () => Promise<void>;
}

export function assembleImportParts({
  tempDir,
  workerScript,
  limits,
  logger,
  publish,
}: ImportPartsOptions): ImportParts {
  const announcer = new ImportAnnouncer(publish);
  const imports = new ActiveImports(announcer);
  const power = new ImportPower({ logger, announcer, listImports: () => imports.list() });
  const tempDbs = new TempDbManager({ tempDir });
  const executor = new ImportWorkerExecutor(limits.maxConcurrentImports, workerScript);
  followWorkers(executor, imports, logger);
  const folders = new ImportFolders(tempDir);
  void removeLeftovers(folders, logger).then(() => removeForgottenFiles(tempDir, findTempDbGuard()));
  const pipeline = new ImportPipeline({
    logger,
    imports,
    announcer,
    executor,
    tempDbs,
    folders,
    isTempDbNeeded: () => findService(ServiceTokens.AugmentationSubsystem) !== undefined,
    announceChange,
    letOthersStart: () => dispatcher.processQueue(),
  });
  const dispatcher: ImportDispatcher = new ImportDispatcher({
    logger,
    imports,
    limits,
    announcer,
    power,
    executeImportPipeline: (active) => pipeline.executeImportPipeline(active),
  });
  const batches = new PerFileBatches(logger, dispatcher);
  const intake = new ImportIntake({ logger, imports, limits, dispatcher, batches, tempDir });
  const reprocessFolders = new ReprocessFolders(logger);
  const reprocessor = new DatastoreReprocessor({
    logger,
    imports,
    intake,
    tempDir,
    folders: reprocessFolders,
    async findPlugin(datasourceName) {
      const { getV2PluginRegistry } = await import("../pipeline/v2-plugin-registry.ts");
      return getV2PluginRegistry().getPluginByDatasource(datasourceName);
    },
  });
  dispatcher.onFinished(({ importId }) => power.letSleep(importId));
  dispatcher.onFinished(({ importId }) => reprocessFolders.removeFor(importId));
  dispatcher.onFinished(({ importId, failed }) => batches.noteEnd(importId, failed));
  const recovery = new VaultRecovery({
    logger,
    imports,
    publish,
    getConnectionManager: () => {
      const infrastructure = findService(ServiceTokens.DatabaseInfra);
      if (!infrastructure) throw new Error("Database infrastructure unavailable");
      return infrastructure.connectionManager;
    },
    async discardFailedImport(vaultId, failed, signal) {
      const datastoreId = await discardFailedImport(vaultId, failed, logger, signal);
      if (datastoreId !== undefined) announceChange(vaultId, datastoreId);
    },
  });
  return {
    imports,
    intake,
    reprocessor,
    retries: new InterruptedImportRetries({ logger, imports, dispatcher, reprocessor, announceChange }),
    canceller: new ImportCanceller({
      logger,
      imports,
      announcer,
      power,
      executor,
      dispatcher,
      batches,
      reprocessFolders,
    }),
    power,
    recovery,
    async shutdown() {
      pipeline.stop();
      batches.queueRest();
      announcer.fallSilent();
      dispatcher.close();
      batches.abandonAll();
      power.letAllSleep();
      await executor.shutdown();
      imports.queue.clear();
      for (const { cancellationToken } of imports.list()) cancellationToken.cancel("Subsystem shutting down");
      await dispatcher.settle();
      await recovery.stop();
      await tempDbs.closeAll();
    },
  };
}

function findTempDbGuard(): ((path: string) => boolean) | undefined {
  const connectionManager = findService(ServiceTokens.DatabaseInfra)?.connectionManager;
  return connectionManager && createTempDbGuard(connectionManager);
}

function announceChange(vaultId: string, datastoreId: number): void {
  const change = { vaultId, ids: [String(datastoreId)], operation: "update" } as const;
  findService(ServiceTokens.DatastoreSubsystem)?.publishCacheInvalidation(change);
}

/** Imports may have been killed in any vault. */
async function removeLeftovers(folders: ImportFolders, logger: NamedLogger): Promise<void> {
  try {
    const context = await findService(ServiceTokens.ContextInfra)?.contextService.getActiveUserContext();
    await folders.removeLeftovers(context?.vaults.map(({ path }) => path) ?? []);
  } catch (error) {
    logger.warn("Temporary files of earlier imports may be left", { error: messageOf(error) });
  }
}

function followWorkers(executor: ImportWorkerExecutor, imports: ActiveImports, logger: NamedLogger): void {
  executor.on("progress", ({ importId, stage, percent, message, blocksProcessed, totalBlocks }) => {
    imports.emitProgress(importId, stage, percent, message, { blocksProcessed, totalBlocks });
  });
  executor.on("error", ({ importId, error, lastStage, failureCategory }) => {
    const active = imports.get(importId);
    if (active && lastStage) active.currentStage = lastStage;
    if (error.name === "AbortError") return;
    logger.error(`Worker ${importId} error`, {
      importId,
      failureCategory,
      lastStage: lastStage ?? active?.currentStage,
      error: serializeWorkerError(error),
    });
  });
}
