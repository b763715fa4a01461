/*
 * Wires the collection service to the event bus, the request channels and the action registry. The
 * constructor builds the service and the query threads, while initialize connects them: requests
 * go to the handlers, actions go to the service, and both tell of changes through one announcer.
 * The materialize action gets its own runner, which shares the query threads with the source
 * resolvers. Shutdown ends what the base class manages first and the threads after it.
 */
import { CollectionEventType } from "../../../../shared/channels/collections.ts";
import { ExportEventType } from "../../../../shared/channels/export.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { DatabaseAPI } from "../../database/database-api.ts";
import { openUserVault } from "../../database/vault/open-user-vault.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { readingScopeOf } from "../reading-scope/reading-scope.ts";
import { SourceResolver } from "../source-selection/source-resolver.ts";
import { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import { createCollectionActions } from "./actions/create-collection-actions.ts";
import { answerCollectionRequests } from "./answer-collection-requests.ts";
import { COLLECTION_SUBSYSTEM, CollectionAnnouncer } from "./collection-announcer.ts";
import { collectionChannelConfig } from "./collection-channel-config.ts";
import { CollectionHandlers } from "./collection-handlers.ts";
import { CollectionService, type CollectionServiceParts } from "./collection-service.ts";
import { createMaterializeAction } from "./materialize/create-materialize-action.ts";
import { MaterializeFolderWriter } from "./materialize/materialize-folder-writer.ts";
import { MaterializeRunner } from "./materialize/materialize-runner.ts";
import { UnfinishedFolders } from "./materialize/unfinished-folders.ts";

interface CollectionParts extends CollectionServiceParts {
  readonly appVersion: string;
  /** Where folders are noted that are still being written elsewhere. */
  readonly unfinishedFolders: string;
}

/** Through which the window, agents and the other subsystems reach collections. */
export class CollectionSubsystem extends SubSystemBaseClass<typeof collectionChannelConfig> {
  readonly #parts: CollectionParts;
  /**
   * Created in the constructor, so shutdown has something to close even where initialize failed
   * halfway.
   */
  readonly #threads: VaultQueryThreads;
  /**
   * Exists from construction on, so getService can hand it out before initialize has run.
   */
  readonly #service: CollectionService;

  constructor(eventBus: CentralEventBus, parts: CollectionParts) {
    super(eventBus, { subsystemName: COLLECTION_SUBSYSTEM, channelConfig: collectionChannelConfig });
    this.#parts = parts;
    this.#threads = new VaultQueryThreads(parts.dbInfra);
    this.#service = new CollectionService(parts);
  }

  getService(): CollectionService {
    return this.#service;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    const service = this.#service;
    const logger = OTelLoggerFactory.getLogger("kestrune.services.collection");
    // The arrow function keeps `this`, which a bare reference to the publish method would lose.
    const announcer = new CollectionAnnouncer(this.eventBus, (eventType, payload) =>
      this.publish(eventType, payload),
    );
    const handlers = new CollectionHandlers(service, announcer, logger);
    answerCollectionRequests({ subsystem: this, service, handlers, logger });
    // If an id is already registered, initialize rejects and the event at its end is not
    // published.
    this.offerActions([
      ...createCollectionActions({
        collectionService: service,
        publishResolvedEvent: (event) => announcer.publish(CollectionEventType.COLLECTION_RESOLVED, event),
        // Bound to a collection and a vault first, then called with one item at a time. The two
        // ids change places on the way to the announcer, and both are strings here, so take care
        // when touching their order.
        makeTombstoneCallback: (collectionGuid, vaultId) => (item) =>
          announcer.announceVanishedItem(vaultId, collectionGuid, item),
      }),
      this.#createMaterializeAction(logger),
    ]);
    // Comes last, so that whoever hears it finds requests answered and actions on offer.
    announcer.publish(CollectionEventType.SERVICE_INITIALIZED, {});
  }

  override async shutdown(): Promise<void> {
    await super.shutdown();
    // Waits for the base class, which withdraws the offered actions, before the threads those
    // actions use are closed.
    await this.#threads.shutdown();
  }

  #createMaterializeAction(logger: NamedLogger): ActionDefinition {
    const { contextService, dbInfra, appVersion } = this.#parts;
    const threads = this.#threads;
    const unfinished = new UnfinishedFolders(this.#parts.unfinishedFolders, logger);
    // Not awaited, so the start of the subsystem does not wait for the leftovers to go. The folder
    // writer below gets the same instance.
    void unfinished.deleteLeftovers();
    const materializeRunner = new MaterializeRunner({
      threads,
      appVersion,
      logger,
      // Opens a vault only when the runner asks for one, by the id it passes.
      openVault: (vaultId) => openUserVault(vaultId, { contextService, dbInfra }),
      folderWriter: new MaterializeFolderWriter(unfinished),
    });
    return createMaterializeAction({
      materializeRunner,
      tellProgress: (exportId, percent) => this.publish(ExportEventType.PROGRESS, { exportId, percent }),
      // Builds a resolver per invocation, since the database context and the reading scope belong
      // to the caller. Keeping one for later calls would let one caller read with the scope of
      // another. Only the threads are shared.
      createResolver: (vaultId, invocation) =>
        new SourceResolver({
          threads,
          dbApi: new DatabaseAPI(invocation.ctx, dbInfra),
          reader: readingScopeOf(invocation, vaultId),
        }),
    });
  }
}
