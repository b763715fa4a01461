import { randomUUID } from "node:crypto";
import { DatastoreEventType, DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import { vaultDatabaseName } from "../../database/vault-names.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { datastoreChannelConfig } from "./datastore-channel-config.ts";
import type { DatastoreInfo } from "./datastore-records.ts";
import { DatastoreService } from "./datastore-service.ts";
import type { DatastoreServices } from "./datastore-services.ts";

export interface ResourceResolver {
  /** Finds a stored attachment by its name, "<sha256>.<extension>". */
  resolve(resource: {
    readonly datastoreDir: string;
    readonly datastoreGuid: string;
    readonly filename: string;
  }): Promise<{ readonly absolutePath: string } | null>;
}

export interface CacheInvalidation {
  /** With or without its prefix. */
  readonly vaultId: string;
  readonly ids: readonly string[];
  readonly operation: "update" | "delete";
}

const SUBSYSTEM_NAME = "datastore-subsystem";

/** Through which the window, agents and the other subsystems reach the datastores of the user's vaults. */
export class DatastoreSubsystem extends SubSystemBaseClass<typeof datastoreChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.datastore");
  #service: DatastoreService | undefined;

  constructor(eventBus: CentralEventBus) {
    super(eventBus, {
      subsystemName: SUBSYSTEM_NAME,
      channelConfig: datastoreChannelConfig,
      options: { enableCrossService: false, trace: isDevelopmentMode() },
    });
  }

  /** There once the subsystem is initialized. */
  get service(): DatastoreService {
    if (!this.#service) throw new Error("The datastore subsystem is not initialized");
    return this.#service;
  }

  override async initialize(): Promise<void> {
    this.#logger.info("[DatastoreSubsystem] Initializing");
    this.#service = new DatastoreService(this.#resolveServices());
    await super.initialize();
    this.#setupIpcHandlers();
    this.publish(DatastoreEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
    this.#logger.info("[DatastoreSubsystem] Initialized");
  }

  getDatastoreByGuid(vaultId: string, guid: string): Promise<DatastoreInfo | null> {
    return this.service.getDatastoreByGuid(vaultId, guid);
  }

  /** Brings a datastore's index of stored attachments in order. No import stores any yet. */
  async ensureResourceIndexForDatastore(_datastoreDir: string, _datastoreGuid: string): Promise<void> {}

  /** Nothing for as long as no attachments are stored. */
  getResourceResolver(): ResourceResolver | undefined {
    return undefined;
  }

  /** Has the window's tables read the changed datastores again. */
  publishCacheInvalidation({ vaultId, ids, operation }: CacheInvalidation): void {
    this.eventBus.publish({
      id: randomUUID(),
      correlationId: randomUUID(),
      type: "datagrid:cache:invalidate",
      timestamp: Date.now(),
      category: "SYSTEM",
      severity: "info",
      data: {
        database: vaultDatabaseName(vaultId),
        entities: ["datastores"],
        ids,
        operation,
        timestamp: Date.now(),
      },
      metadata: { source: SUBSYSTEM_NAME },
    });
  }

  #setupIpcHandlers(): void {
    const { service } = this;
    this.onIpcEvent(DatastoreIpcChannel.GET_DATASTORE_BY_ID, ({ vaultId, id }) =>
      service.getDatastoreById(vaultId, id),
    );
    this.onIpcEvent(DatastoreIpcChannel.GET_DATASTORE_BY_GUID, ({ vaultId, guid }) =>
      service.getDatastoreByGuid(vaultId, guid),
    );
    this.onIpcEvent(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, ({ vaultId, name }) =>
      service.checkDatastoreNameUniqueness(vaultId, name),
    );
  }

  #resolveServices(): DatastoreServices {
    const container = DIContainer.getInstance();
    const { vaultService } = container.resolve(ServiceTokens.FileSystemInfra);
    const logger = this.#logger;
    try {
      const { ContextInfra, DatabaseInfra, VectorInfrastructure } = ServiceTokens;
      return {
        vaultService,
        logger,
        contextService: container.hasBinding(ContextInfra)
          ? container.resolve(ContextInfra).contextService
          : undefined,
        dbInfra: container.hasBinding(DatabaseInfra) ? container.resolve(DatabaseInfra) : undefined,
        vectorInfra: container.hasBinding(VectorInfrastructure)
          ? container.resolve(VectorInfrastructure)
          : undefined,
      };
    } catch (error) {
      const details = { error: messageOf(error) };
      logger.warn("[DatastoreSubsystem] Could not resolve dependencies from DI", details);
      return { vaultService, logger };
    }
  }
}
