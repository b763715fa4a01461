import { CollectionEventType } from "../../../../shared/channels/collections.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDevelopmentMode } from "../../core/platform/is-development-mode.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { createCollectionActions } from "./actions/create-collection-actions.ts";
import { answerCollectionRequests } from "./answer-collection-requests.ts";
import { COLLECTION_SUBSYSTEM, CollectionAnnouncer } from "./collection-announcer.ts";
import { collectionChannelConfig } from "./collection-channel-config.ts";
import { CollectionHandlers } from "./collection-handlers.ts";
import { CollectionService, type CollectionServiceParts } from "./collection-service.ts";

/** Through which the window, agents and the other subsystems reach collections. */
export class CollectionSubsystem extends SubSystemBaseClass<typeof collectionChannelConfig> {
  readonly #service: CollectionService;

  constructor(eventBus: CentralEventBus, parts: CollectionServiceParts) {
    super(eventBus, {
      subsystemName: COLLECTION_SUBSYSTEM,
      channelConfig: collectionChannelConfig,
      options: { enableCrossService: true, trace: isDevelopmentMode() },
    });
    this.#service = new CollectionService(parts);
  }

  getService(): CollectionService {
    return this.#service;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    const service = this.#service;
    const logger = OTelLoggerFactory.getLogger("kestrune.services.collection");
    const announcer = new CollectionAnnouncer(this.eventBus, (eventType, payload) =>
      this.publish(eventType, payload),
    );
    const handlers = new CollectionHandlers(service, announcer, logger);
    answerCollectionRequests({ subsystem: this, service, handlers, logger });
    this.offerActions(
      createCollectionActions({
        collectionService: service,
        publishResolvedEvent: (event) => announcer.publish(CollectionEventType.COLLECTION_RESOLVED, event),
        makeTombstoneCallback: (collectionGuid, vaultId) => (item) =>
          announcer.announceVanishedItem(vaultId, collectionGuid, item),
      }),
    );
    announcer.publish(CollectionEventType.SERVICE_INITIALIZED, {});
  }
}
