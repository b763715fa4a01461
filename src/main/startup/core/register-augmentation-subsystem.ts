/*
 * Creates the subsystem that derives data from imports, binds it and starts it without waiting for
 * it. The operations are passed as loaders, so their modules are imported only when a loader is
 * called. The registry of temporary databases is bound on its own and also given to the subsystem,
 * so both sides share one. The subsystem further gets a function to wait with, which holds until
 * the migration is ready and the page has reported.
 */
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { parseEnvBoolean } from "../../core/platform/environment-switches.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import { AugmentationSubsystem } from "../../services/augmentation/augmentation-subsystem.ts";
import { TempDbConsumerRegistry } from "../../services/augmentation/jobs/temp-db-consumer-registry.ts";
import type { OperationLoader } from "../../services/augmentation/operations/augmentation-operation.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";
import { getMigrationReadinessBarrier } from "../migration/migration-readiness-barrier.ts";

const SINGLETON = { type: "singleton" };

/** What is derived from each import, in this order. Each imports what it needs when it is called. */
const OPERATIONS: readonly OperationLoader[] = [
  async (host) => {
    const { loadEmbeddingOperation } = await import(
      "../../services/embeddings/operation/load-embedding-operation.ts"
    );
    // Lets the embedding operation register its own stop at the shutdown barrier. The name
    // "embedder" is kept apart from "embedding", under which the EmbeddingSubsystem is stopped.
    return loadEmbeddingOperation(host, (stop) => getRuntimeShutdownBarrier().stopFirst("embedder", stop));
  },
];

/**
 * Kept out of the list above because it is added only when the graph is switched on.
 */
const loadGraph: OperationLoader = async (host) => {
  const { loadGraphOperation } = await import("../../services/graph/load-graph-operation.ts");
  return loadGraphOperation(host);
};

const logger = OTelLoggerFactory.getLogger("kestrune.startup");
const container = DIContainer.getInstance();

/** Never fails: without it, the application only derives nothing from what it imports. */
export function registerAugmentationSubsystem({ connectionManager }: DatabaseInfrastructure): void {
  try {
    const tempDbs = new TempDbConsumerRegistry({
      getVaultDatabase: (vaultId) => connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks),
      logger: OTelLoggerFactory.getLogger("kestrune.augmentation.temp-dbs"),
    });
    container.rebind(ServiceTokens.TempDbConsumerRegistry, tempDbs, SINGLETON);
    const pageReady = Promise.withResolvers<void>();
    // Listens from now on and not first when someone waits: the page reports once, and the promise
    // remembers it for those who ask later.
    getPlatformShell().requests.once(BridgeChannel.PAGE_READY, () => pageReady.resolve());
    // One flag decides both whether the graph operation is added and whether its interrupted work
    // may be resumed.
    const isGraphEnabled = parseEnvBoolean(process.env.KESTRUNE_GRAPH_PROJECTION_ENABLED, false);
    const augmentation = new AugmentationSubsystem(container.resolve(ServiceTokens.CentralEventBus), {
      connectionManager,
      tempDbs,
      operations: isGraphEnabled ? [...OPERATIONS, loadGraph] : OPERATIONS,
      recovery: { allowGraphProjectionResume: isGraphEnabled },
      whenReady: async () => {
        // The two may come in either order. If the page is first, its promise is already resolved
        // and only the migration is waited for.
        await Promise.all([getMigrationReadinessBarrier().whenReady(), pageReady.promise]);
      },
    });
    container.rebind(ServiceTokens.AugmentationSubsystem, augmentation, SINGLETON);
    // Not awaited, so the start goes on meanwhile. The surrounding try cannot catch a later
    // rejection, hence the catch of its own. The binding above stays even then.
    augmentation
      .initialize()
      .catch((error) =>
        logger.error("Failed to initialize AugmentationSubsystem", { error: messageOf(error) }),
      );
    logger.info("AugmentationSubsystem registered");
  } catch (error) {
    logger.error("Failed to register AugmentationSubsystem", { error: messageOf(error) });
  }
}
