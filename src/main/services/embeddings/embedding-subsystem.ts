import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import type { ZodType } from "zod";
import {
  EmbeddingEventType,
  EmbeddingIpcChannel,
  HybridSearchEventType,
} from "../../../../shared/channels/embeddings.ts";
import {
  ClusterAffordanceTogglePayloadSchema,
  ClusterDescendantClickPayloadSchema,
  ClusterExpandPayloadSchema,
} from "../../../../shared/search/cluster-events.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { MigrationManager } from "../../database/migration/migration-manager.ts";
import type { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { sanitizeErrorText } from "../../libs/sanitize-error-text.ts";
import { SupersededError } from "../data-grid/reader/superseded-error.ts";
import {
  type HybridSearch,
  HybridSearchRequestSchema,
  type HybridSearchResponse,
  HybridSearchResponseSchema,
} from "../search/hybrid-search.ts";
import { getFlagCache } from "../settings/flag-cache.ts";
import type { VectorInfrastructure } from "../vectors/vector-infrastructure.ts";
import {
  ClusterEventEnvelopeSchema,
  type EmbeddingCoverage,
  type EmbeddingStats,
  type EmbeddingStatus,
  embeddingChannelConfig,
  type ModelTrial,
} from "./embedding-channel-config.ts";
import type { CloudEmbeddingService } from "./operation/embedding-model-choice.ts";
import type { DatastoreInclusion } from "./operation/include-datastore.ts";
import type { ModelTrialRequest } from "./try-embedding-model.ts";

const COLLECTION_TYPES = ["blocks", "resources", "annotations"];
const NO_STATS: EmbeddingStats = { totalItems: 0, readyItems: 0, pendingItems: 0, collections: 0 };

const CLUSTER_PAYLOADS: ReadonlyMap<string, ZodType> = new Map<string, ZodType>([
  [HybridSearchEventType.CLUSTER_EXPAND, ClusterExpandPayloadSchema],
  [HybridSearchEventType.CLUSTER_AFFORDANCE_TOGGLE, ClusterAffordanceTogglePayloadSchema],
  [HybridSearchEventType.CLUSTER_DESCENDANT_CLICK, ClusterDescendantClickPayloadSchema],
]);

export const HYBRID_SEARCH_PERSISTABLE_EVENTS = Object.values(HybridSearchEventType).map((channel) => ({
  channel,
  domainType: channel,
}));

/** Through which the window learns how far a vault is embedded, and searches it by meaning. */
export class EmbeddingSubsystem extends SubSystemBaseClass<typeof embeddingChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.embedding-subsystem");
  readonly #workerPool: WorkerPoolSubsystem;
  readonly #connectionManager: ConnectionManager;
  readonly #hybridSearch: HybridSearch | undefined;
  readonly #settingsStorage: SettingsStorage;
  readonly #vectorInfra: VectorInfrastructure | undefined;
  #persistableEventsRegistered = false;

  constructor(
    eventBus: CentralEventBus,
    workerPool: WorkerPoolSubsystem,
    connectionManager: ConnectionManager,
    hybridSearch: HybridSearch | undefined,
    settingsStorage: SettingsStorage,
    _migrationManager?: MigrationManager,
    vectorInfra?: VectorInfrastructure,
  ) {
    super(eventBus, { subsystemName: "embedding", channelConfig: embeddingChannelConfig });
    this.#workerPool = workerPool;
    this.#connectionManager = connectionManager;
    this.#hybridSearch = hybridSearch;
    this.#settingsStorage = settingsStorage;
    this.#vectorInfra = vectorInfra;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.onIpcEvent(EmbeddingIpcChannel.GET_STATUS, () => this.getStatus());
    this.onIpcEvent(EmbeddingIpcChannel.GET_STATS, ({ vaultId }) => this.getStats(vaultId));
    if (this.#hybridSearch) {
      this.onIpcEvent(EmbeddingIpcChannel.HYBRID_SEARCH, (request) => this.handleHybridSearch(request));
    }
    this.onIpcEvent(EmbeddingIpcChannel.PUBLISH_CLUSTER_EVENT, (envelope) =>
      this.handlePublishClusterEvent(envelope),
    );
    this.onIpcEvent(EmbeddingIpcChannel.CHOOSE_SERVICE, ({ service }) => this.#chooseService(service));
    this.onIpcEvent(EmbeddingIpcChannel.GET_COVERAGE, ({ vaultId }) => this.#readCoverage(vaultId));
    this.onIpcEvent(EmbeddingIpcChannel.TRY_MODEL, (request) => this.#tryModel(request));
    this.onIpcEvent(EmbeddingIpcChannel.INCLUDE_SOURCE, (request) => this.#includeSource(request));
    this.registerPersistableEvents();
    this.publish(EmbeddingEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
    this.#logger.info("EmbeddingSubsystem initialized");
  }

  override async shutdown(): Promise<void> {
    await super.shutdown();
    this.#logger.info("EmbeddingSubsystem shut down");
  }

  /** Without it, these events reach everybody but the history. */
  registerPersistableEvents(): void {
    const registry = findService(ServiceTokens.PersistableEventRegistry);
    if (!registry || this.#persistableEventsRegistered) return;
    try {
      registry.register(HYBRID_SEARCH_PERSISTABLE_EVENTS, "embedding-subsystem");
      this.#persistableEventsRegistered = true;
    } catch (error) {
      this.#logger.warn("[EmbeddingSubsystem] Failed to register hybrid-search persistable events", {
        error: messageOf(error),
      });
    }
  }

  /** So that the user always knows what leaves this computer. */
  announceSending(provider: string): void {
    this.publish(EmbeddingEventType.SEARCH_SENT, { provider });
  }

  getStatus(): EmbeddingStatus {
    const augmentation = findService(ServiceTokens.AugmentationSubsystem);
    if (!augmentation) {
      this.#logger.debug("AugmentationSubsystem not bound — reporting idle embedding status");
    }
    return { state: augmentation?.hasActiveEmbeddingJob() ? "running" : "idle" };
  }

  /** Zeros for whatever can't be counted. */
  async getStats(vaultId: string): Promise<EmbeddingStats> {
    try {
      return (await this.getVectorProviderStats(vaultId)) ?? this.#countSemanticItems(vaultId);
    } catch (error) {
      this.#logger.debug("Embeddings could not be counted", { vaultId, error: messageOf(error) });
      return NO_STATS;
    }
  }

  /** Nothing where the vectors lie in the semantic database. */
  async getVectorProviderStats(vaultId: string): Promise<EmbeddingStats | undefined> {
    const vectorInfra = this.#vectorInfra;
    if (!vectorInfra || vectorInfra.provider.name === "sqlite-vec") return undefined;
    vectorInfra.assertAvailable();
    const services = { workerPool: this.#workerPool, connectionManager: this.#connectionManager };
    const { getVectorCollectionViaWorker } = await import("./query/lance-db-worker-tasks.ts");
    const collections = await Promise.all(
      COLLECTION_TYPES.map((type) =>
        getVectorCollectionViaWorker(services, vaultId, vectorInfra.collectionManager.resolve(vaultId, type)),
      ),
    );
    const found = collections.filter((collection) => collection !== undefined);
    const totalItems = found.reduce((total, { count = 0 }) => total + count, 0);
    return { totalItems, readyItems: totalItems, pendingItems: 0, collections: found.length };
  }

  async handleHybridSearch(request: unknown): Promise<HybridSearchResponse> {
    const search = HybridSearchRequestSchema.parse(request);
    if (!getFlagCache().isEnabled("embedding-enabled")) {
      throw new Error("Semantic search is disabled. Enable it in Settings > Search.");
    }
    if (!this.#hybridSearch) throw new Error("Hybrid search service not available");
    const context = await findActiveUser();
    try {
      const response = await this.#hybridSearch.search(context, search);
      return HybridSearchResponseSchema.parse(response) as HybridSearchResponse;
    } catch (failure) {
      if (failure instanceof SupersededError) throw failure;
      const error = sanitizeErrorText(messageOf(failure));
      this.#logger.error("Hybrid search failed", { vaultId: search.vaultId, phase: "service-call", error });
      throw new Error("Search failed. Please try again or switch to keyword search.");
    }
  }

  /** The window doesn't depend on it, so nothing that is wrong with it is a failure. */
  handlePublishClusterEvent(envelope: unknown): { readonly accepted: boolean } {
    try {
      const { channel, data } = ClusterEventEnvelopeSchema.parse(envelope);
      const schema = CLUSTER_PAYLOADS.get(channel);
      if (!schema) {
        this.#logger.warn("Unknown cluster-event channel from renderer", { channel });
        return { accepted: false };
      }
      const payload = schema.safeParse(data);
      if (!payload.success) {
        this.#logger.warn("Cluster-event payload failed schema validation", { channel });
        return { accepted: false };
      }
      this.#publishClusterEvent(channel, payload.data);
      return { accepted: true };
    } catch (error) {
      this.#logger.warn("Failed to publish renderer cluster event", { error: messageOf(error) });
      return { accepted: false };
    }
  }

  /** Nothing for what is no vault. */
  resolveSemanticDbPathForVault(vaultId: string): string | undefined {
    try {
      return this.#connectionManager.getDatabasePath(vaultDatabaseNames(vaultId).semantic);
    } catch {
      return undefined;
    }
  }

  async #chooseService(service: CloudEmbeddingService | null): Promise<{ readonly success: boolean }> {
    const { EmbeddingModelChoice } = await import("./operation/embedding-model-choice.ts");
    const getSettingsStorage = () => this.#settingsStorage;
    const parts = { getSettingsStorage, flags: getFlagCache(), workerPool: this.#workerPool };
    await new EmbeddingModelChoice(parts).choose(service);
    this.publish(EmbeddingEventType.MODEL_CHOSEN, { timestamp: Date.now() });
    return { success: true };
  }

  async #readCoverage(vaultId: string): Promise<EmbeddingCoverage> {
    if (!this.#vectorInfra) throw new Error("There is no place for vectors");
    const { readEmbeddingCoverage } = await import("./operation/read-embedding-coverage.ts");
    return readEmbeddingCoverage(vaultId, {
      workerPool: this.#workerPool,
      connectionManager: this.#connectionManager,
      vectorInfra: this.#vectorInfra,
      settingsStorage: this.#settingsStorage,
      flags: getFlagCache(),
    });
  }

  async #tryModel(request: ModelTrialRequest): Promise<ModelTrial> {
    const [{ tryEmbeddingModel }, { embeddingSecretAccess }, { resolveLocalEmbeddingModelPath }] =
      await Promise.all([
        import("./try-embedding-model.ts"),
        import("./query/embedding-secret-access.ts"),
        import("./operation/resolve-local-embedding-model-path.ts"),
      ]);
    const trial = await tryEmbeddingModel(request, {
      workerPool: this.#workerPool,
      secrets: embeddingSecretAccess(),
      findLocalModel: () =>
        resolveLocalEmbeddingModelPath(this.#settingsStorage, getFlagCache().getCurrentUserId()),
    });
    // What waits because the stored key was refused can go on.
    if (trial.ok && !request.apiKey) {
      this.publish(EmbeddingEventType.MODEL_CHOSEN, { timestamp: Date.now() });
    }
    return trial;
  }

  async #includeSource(request: DatastoreInclusion): Promise<{ readonly success: boolean }> {
    const [{ includeDatastore }, { LeftOutDatastores }] = await Promise.all([
      import("./operation/include-datastore.ts"),
      import("./operation/left-out-datastores.ts"),
    ]);
    const getSettingsStorage = () => this.#settingsStorage;
    const getUserId = () => getFlagCache().getCurrentUserId();
    const leftOut = new LeftOutDatastores({ getSettingsStorage, getUserId });
    await includeDatastore(request, leftOut, this.#connectionManager);
    this.publish(EmbeddingEventType.MODEL_CHOSEN, { timestamp: Date.now() });
    return { success: true };
  }

  #countSemanticItems(vaultId: string): EmbeddingStats {
    const path = this.resolveSemanticDbPathForVault(vaultId);
    if (!path || !existsSync(path)) return NO_STATS;
    const database = new Database(path, { readonly: true, fileMustExist: true });
    try {
      if (!database.prepare("SELECT 1 FROM sqlite_master WHERE name = 'semantic_items'").get()) {
        return NO_STATS;
      }
      return database
        .prepare<[], EmbeddingStats>(
          `SELECT count(*) AS totalItems,
            count(*) FILTER (WHERE embedding_state = 'ready') AS readyItems,
            count(*) FILTER (WHERE embedding_state = 'pending') AS pendingItems,
            (SELECT count(*) FROM semantic_collections) AS collections
          FROM semantic_items`,
        )
        .get()!;
    } finally {
      database.close();
    }
  }

  #publishClusterEvent(type: string, data: unknown): void {
    if (!this.#persistableEventsRegistered) {
      this.#logger.error(
        "[EmbeddingSubsystem] Publishing cluster event with no persistable registration; event will not be durably stored by EventStoreRouter",
        { channel: type },
      );
    }
    const metadata = { source: "search-modal" };
    this.eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", metadata, data }));
  }
}

async function findActiveUser(): Promise<ExecutionContext> {
  const contexts = findService(ServiceTokens.ContextInfra);
  const context = await contexts?.contextService.getActiveUserContext();
  if (!context) throw new Error("No active user context for hybrid search");
  return context;
}
