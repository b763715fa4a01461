/*
 * Gives the window, agents and other subsystems one entry to the datastore features.
 * Initialization assembles the parts that do the work, then connects IPC channels, event
 * subscriptions and actions to them, so nearly everything here depends on the parts being there
 * first. Requests that change a datastore go through the service, and a successful change is then
 * announced by an event, a cache invalidation and a refresh of the vault's manifest. Selecting a
 * vault starts the recovery of interrupted deletions and rewinds. Shutdown stops the parts before
 * the base class.
 */
import { randomUUID } from "node:crypto";
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import {
  DATASTORE_PERSISTABLE_EVENTS,
  DatastoreEventType,
  DatastoreIpcChannel,
} from "../../../../shared/channels/datastore.ts";
import { ProjectEntity } from "../../../../shared/channels/projects.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type { CacheInvalidation as StaleAnswers } from "../../../../shared/data-grid/data-grid-requests.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { toVaultId, vaultDatabaseName } from "../../database/vault-names.ts";
import type { CommitReconcileOutcome } from "../../features/import-v2/packages/commit-journal-reconcile.ts";
import type { ResourceResolver } from "../../features/import-v2/packages/resource-resolver.ts";
import type { FileSystemAPI } from "../../filesystem/api/file-system-api.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { buildDatastoreActions, type DatastoreHandlers } from "./datastore-actions.ts";
import { datastoreChannelConfig } from "./datastore-channel-config.ts";
import { assembleDatastoreParts, type DatastoreParts } from "./datastore-parts.ts";
import type { DatastoreInfo } from "./datastore-records.ts";
import type {
  DeleteDatastoreRequest,
  DeleteDatastoreResponse,
  GetAiAccessRequest,
  ListDatastoresRequest,
  RenameDatastoreRequest,
  SetAiAccessRequest,
  SetDatasourceAiAccessRequest,
  UpdateDatastoreDescriptionRequest,
  UpdateDatastorePropertyRequest,
} from "./datastore-requests.ts";
import type { DatastoreService } from "./datastore-service.ts";
import type { DatastoreServices } from "./datastore-services.ts";
import type { DeletionChannels } from "./deletion/deletion-announcer.ts";
import type { ResolveResourceRequest, ResolveResourceResponse } from "./inspection/event-package-records.ts";
import type { HistoryHandlers } from "./inspection/history-inspection.ts";
import type { RewindAnswer, RewindWish } from "./inspection/rewind-records.ts";
import type { IndexRebuildState } from "./packages/datastore-open-pipeline.ts";
import { findHighestEventNumber } from "./packages/find-highest-event-number.ts";
import { getMimeType } from "./packages/resource-mime-type.ts";
import type { AgentRewindHandlers } from "./rewind/agent-rewinds.ts";

/**
 * What publishCacheInvalidation takes. The shared event payload has the same name, so it is
 * imported as StaleAnswers; that one names a database, this one a vault.
 */
export interface CacheInvalidation {
  /** With or without its prefix. */
  readonly vaultId: string;
  /**
   * Row ids as text: the callers here turn the numeric datastore id 7 into "7".
   */
  readonly ids: readonly string[];
  readonly operation: "update" | "delete";
}

/**
 * The action handlers this class has to implement itself. Those for history and agent rewinds come
 * from the parts and are merged in by #registerActions, so a new handler outside these two groups
 * has to be added to the class before it compiles.
 */
type OwnHandlers = Omit<DatastoreHandlers, keyof HistoryHandlers | keyof AgentRewindHandlers>;

/**
 * Names the subsystem to the base class, as source of cache invalidations, to the toast publisher
 * and as owner of the persistable events.
 */
const SUBSYSTEM_NAME = "datastore-subsystem";
/** Projects with their documents, and single documents: others delete them from the vaults. */
const WRITTEN_BY_PEOPLE = [ProjectEntity.PROJECTS, ProjectEntity.BLOCKS];

/** Through which the window, agents and the other subsystems reach the datastores of the user's vaults. */
export class DatastoreSubsystem
  extends SubSystemBaseClass<typeof datastoreChannelConfig>
  implements OwnHandlers
{
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.datastore");
  /**
   * Set by initialize() and kept after shutdown. Methods that may run earlier read this field with
   * "?." instead of using the getter, which throws.
   */
  #parts: DatastoreParts | undefined;

  constructor(eventBus: CentralEventBus) {
    super(eventBus, { subsystemName: SUBSYSTEM_NAME, channelConfig: datastoreChannelConfig });
  }

  /** There once the subsystem is initialized. */
  get parts(): DatastoreParts {
    // Throwing here turns a call that comes too early into a clear message instead of a failure on
    // undefined somewhere deeper.
    if (!this.#parts) throw new Error("The datastore subsystem is not initialized");
    return this.#parts;
  }

  get service(): DatastoreService {
    return this.parts.service;
  }

  /**
   * The order matters: the handlers, subscriptions and actions below read the parts, some of them
   * at the moment they are registered.
   */
  override async initialize(): Promise<void> {
    this.#logger.info("[DatastoreSubsystem] Initializing");
    // Has to come first, because #setupIpcHandlers and #registerActions go through the getter,
    // which throws as long as the parts are missing.
    this.#parts = this.#assembleParts();
    await super.initialize();
    this.#setupIpcHandlers();
    // The IPC handlers are registered by now. Actions, the two subscriptions and the upkeep
    // schedule follow after this event, so a listener must not count on them yet.
    this.publish(DatastoreEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
    this.#registerPersistableEvents();
    this.#registerActions();
    // A newly selected vault starts with fresh defer windows before its recovery begins. The
    // recovery is not awaited, so selecting a vault doesn't wait for deletions that may take long.
    this.subscribe<{ vault: { id: string } }>(VaultEventType.VAULT_SELECTED, ({ vault }) => {
      this.parts.importDeferral.resetMaintenanceImportDeferWindows();
      void this.#recoverVault(vault.id);
    });
    // Rows of projects or blocks deleted elsewhere leave free space that is to be overwritten. The
    // event names a database, so its name is turned back into a vault id. An "update" of the same
    // entities is ignored, as is a "delete" that touches neither of them.
    this.subscribe<StaleAnswers>(DataGridEventType.CACHE_INVALIDATE, ({ database, entities, operation }) => {
      const wasWritten = WRITTEN_BY_PEOPLE.some((entity) => entities.includes(entity));
      if (wasWritten && operation === "delete")
        void this.parts.deletions.overwriteDeleted(toVaultId(database));
    });
    // Awaited, so initialization counts as done only when upkeep has its schedule.
    await this.parts.upkeep.schedule();
    this.#logger.info("[DatastoreSubsystem] Initialized");
  }

  /**
   * Works without parts too, for a shutdown before or during initialization. Rewind recovery and
   * running rewinds are told to stop first; then upkeep and deletions are awaited one after the
   * other. The package worker follows after both, and the base class comes last.
   */
  override async shutdown(): Promise<void> {
    this.#logger.info("[DatastoreSubsystem] Shutting down");
    this.#parts?.rewindRecovery.stop();
    this.#parts?.rewindThreads.cancelAll();
    await this.#parts?.upkeep.shutdown();
    await this.#parts?.deletions.shutdown();
    await this.#parts?.packageWorker.shutdown();
    await super.shutdown();
  }

  getDatastoreByGuid(vaultId: string, guid: string): Promise<DatastoreInfo | null> {
    return this.service.getDatastoreByGuid(vaultId, guid);
  }

  /** Brings a datastore's folder in order. Whoever reads its attachments calls this first. */
  ensureResourceIndexForDatastore(datastoreDir: string, datastoreGuid: string): Promise<void> {
    // The preparation itself belongs to the open pipeline, which also answers the two questions
    // about reconciliation and index rebuilds below.
    const { openPipeline } = this.parts.resources;
    return openPipeline.ensureResourceIndexForDatastore(datastoreDir, datastoreGuid);
  }

  /** Nothing before the subsystem is initialized. */
  getResourceResolver(): ResourceResolver | null {
    return this.#parts?.resources.resolver ?? null;
  }

  resolveResource(request: ResolveResourceRequest): Promise<ResolveResourceResponse> {
    return this.parts.resources.resolveResource(request);
  }

  consumeReconciliationOutcome(datastoreGuid: string): CommitReconcileOutcome | null {
    return this.parts.resources.openPipeline.consumeReconciliationOutcome(datastoreGuid);
  }

  getIndexRebuildState(datastoreGuid: string): IndexRebuildState {
    return this.parts.resources.openPipeline.getIndexRebuildState(datastoreGuid);
  }

  findHighestEventNumber(
    fsApi: Pick<FileSystemAPI, "exists" | "listDirectory">,
    eventsBasePath: string,
    requestId: string,
  ): Promise<number | null> {
    // The bare name means the imported function, not this method, so nothing calls itself. The
    // method adds the subsystem's logger.
    return findHighestEventNumber(fsApi, eventsBasePath, requestId, this.#logger);
  }

  getMimeType(extension: string): string {
    // Again the imported function, offered here for callers that hold the subsystem.
    return getMimeType(extension);
  }

  /** Has the window's tables read the changed datastores again. */
  publishCacheInvalidation({ vaultId, ids, operation }: CacheInvalidation): void {
    // Taken once, so that the event and its data carry the same time.
    const timestamp = Date.now();
    // Builds the whole event itself and puts it on the bus directly. vaultDatabaseName gives the
    // database name whichever form of the vault id came in. The manifest is not refreshed here:
    // callers that need it do so themselves, as #announceUpdate and the deletion channels do.
    this.eventBus.publish({
      id: randomUUID(),
      correlationId: randomUUID(),
      type: DataGridEventType.CACHE_INVALIDATE,
      timestamp,
      category: "SYSTEM",
      severity: "info",
      data: { database: vaultDatabaseName(vaultId), entities: ["datastores"], ids, operation, timestamp },
      metadata: { source: SUBSYSTEM_NAME },
    });
  }

  /** Whether upkeep that writes to the vault's database has to wait for an import. Each pass asks once. */
  shouldDeferMaintenanceForImport(passKey: string, vaultId: string): boolean {
    return this.parts.importDeferral.shouldDeferMaintenanceForImport(passKey, vaultId);
  }

  handleDeleteDatastore(request: DeleteDatastoreRequest): Promise<DeleteDatastoreResponse> {
    return this.parts.deletions.handleDeleteDatastore(request);
  }

  handleDatastoreRewind(request: RewindWish): Promise<RewindAnswer> {
    return this.parts.rewinds.handleDatastoreRewind(request);
  }

  /** The datastores whose way back the user would have to begin again if the application ended now. */
  listUnfinishedRewinds(): readonly Promise<string | undefined>[] {
    // Can be asked at any time, also before initialization, when no rewind can be under way and
    // the list is empty. A name is a promise of its own and may turn out undefined.
    return this.#parts?.rewinds.listUnfinishedNames() ?? [];
  }

  /**
   * Announces the start before the service is asked, then the outcome it answers: completed with
   * both names, or failed with the error. The result goes back to the caller in both cases, so a
   * refused rename is an answer and not an exception.
   */
  async handleRenameDatastore({ id: datastoreId, vaultId, newName }: RenameDatastoreRequest) {
    this.#logger.info("[DatastoreSubsystem] Rename request received", { datastoreId, vaultId, newName });
    this.publish(DatastoreEventType.RENAME_STARTED, { datastoreId, newName, timestamp: Date.now() });
    const result = await this.service.renameDatastore(vaultId, datastoreId, newName);
    if (result.success) {
      // The names are taken from the result and not from the request, so listeners hear what the
      // service reports.
      const { oldName, newName: name } = result;
      const renaming = { datastoreId, oldName, newName: name, timestamp: Date.now() };
      this.publish(DatastoreEventType.RENAME_COMPLETED, renaming);
      this.#announceUpdate(vaultId, datastoreId, { name });
    } else {
      const failure = { datastoreId, error: result.error, timestamp: Date.now() };
      this.publish(DatastoreEventType.RENAME_FAILED, failure);
    }
    return result;
  }

  /**
   * Has no events of its own, unlike a rename: success shows in the general update, a refusal just
   * in the returned result. The text of the description stays out of the log.
   */
  async handleUpdateDatastoreDescription({ id, vaultId, description }: UpdateDatastoreDescriptionRequest) {
    this.#logger.info("[DatastoreSubsystem] Description update request received", { id, vaultId });
    const result = await this.service.updateDatastoreDescription(vaultId, id, description);
    if (result.success) this.#announceUpdate(vaultId, id, { description });
    return result;
  }

  async handleUpdateDatastoreProperty({ id, vaultId, updates }: UpdateDatastorePropertyRequest) {
    // The log gets the keys alone, because the values may hold the user's content.
    const keys = updates.map(({ key }) => key);
    this.#logger.info("[DatastoreSubsystem] Datastore property update request received", {
      id,
      vaultId,
      keys,
    });
    const result = await this.service.updateDatastoreProperties(vaultId, id, updates);
    if (result.success) {
      // Turns the list of changes into one object: the pairs a = 1 and b = 2 become { a: 1, b: 2
      // }. If a key comes twice, the later value stands in the announcement.
      this.#announceUpdate(vaultId, id, Object.fromEntries(updates.map(({ key, value }) => [key, value])));
    }
    return result;
  }

  /**
   * Success is announced twice: by an event of its own, which names the vault and the new access,
   * and by the general update. A refusal publishes nothing.
   */
  async handleSetAiAccess({ id: datastoreId, vaultId, aiAccess }: SetAiAccessRequest) {
    const details = { id: datastoreId, vaultId, aiAccess };
    this.#logger.info("[DatastoreSubsystem] Set AI access request received", details);
    const result = await this.service.setDatastoreAiAccess(vaultId, datastoreId, aiAccess);
    if (result.success) {
      const update = { vaultId, datastoreId, aiAccess, timestamp: Date.now() };
      this.publish(DatastoreEventType.AI_ACCESS_UPDATED, update);
      // The general update uses the key ai_access, while the event above calls the same value
      // aiAccess.
      this.#announceUpdate(vaultId, datastoreId, { ai_access: aiAccess });
    }
    return result;
  }

  async handleGetAiAccess({ id, vaultId }: GetAiAccessRequest) {
    return { aiAccess: await this.service.getDatastoreAiAccess(vaultId, id) };
  }

  /**
   * Lists one page for an agent and says where the next begins. With offset 40 and limit 20, a
   * page of 20 leads to a probe for one row at offset 60; if there is one, nextOffset is 60. A
   * page of 15 is the last, and no probe is made.
   */
  async handleListDatastores({ vaultId, ...options }: ListDatastoresRequest) {
    // excludeAiDenied comes last in the object, so nothing in the request can switch it off. The
    // probe uses the same filters as the page; otherwise it could promise a next page that turns
    // out empty.
    const list = (page: Pick<ListDatastoresRequest, "limit" | "offset">) =>
      this.service.listDatastores(vaultId, { ...options, ...page, excludeAiDenied: true });
    const datastores = await list(options);
    const nextOffset = options.offset + datastores.length;
    // A full page alone proves nothing: with exactly 60 datastores, the page from 40 to 59 is full
    // and still the last.
    const hasMore =
      datastores.length === options.limit && (await list({ limit: 1, offset: nextOffset })).length > 0;
    // Spreading false adds no key, so nextOffset is absent on the last page instead of undefined.
    return { datastores, ...(hasMore && { nextOffset }) };
  }

  /**
   * For a source of data rather than a datastore, and reached through its IPC channel alone. It
   * has its own event and refreshes the manifest, but sends no cache invalidation, because no
   * datastore row is named.
   */
  async #setDatasourceAiAccess({ vaultId, datasourceId, aiAccess }: SetDatasourceAiAccessRequest) {
    const result = await this.service.setDatasourceAiAccess(vaultId, datasourceId, aiAccess);
    if (result.success) {
      const update = { vaultId, datasourceId, aiAccess, timestamp: Date.now() };
      this.publish(DatastoreEventType.DATASOURCE_AI_ACCESS_UPDATED, update);
      this.#refreshManifest(vaultId);
    }
    return result;
  }

  /**
   * One after the other: rewinds are recovered once the deletions of the same vault have been
   * dealt with.
   */
  async #recoverVault(vaultId: string): Promise<void> {
    await this.parts.deletions.handleVaultSelectedForDeleteRecovery(vaultId);
    await this.parts.rewindRecovery.recoverVault(vaultId);
  }

  /**
   * The common end of a successful rename or change of description, property or AI access. The
   * event carries the changed fields for listeners, the invalidation has tables read again, and
   * the manifest follows. Call it after the service reported success, since all three tell others
   * that the change is made.
   */
  #announceUpdate(vaultId: string, datastoreId: number, updates: Record<string, unknown>): void {
    this.publish(DatastoreEventType.DATASTORE_UPDATED, { datastoreId, updates, timestamp: Date.now() });
    this.publishCacheInvalidation({ vaultId, ids: [String(datastoreId)], operation: "update" });
    this.#refreshManifest(vaultId);
  }

  /**
   * Not awaited, so a change is answered without waiting for the manifest. If the vault subsystem
   * cannot be found, nothing happens. It expects the database name, not the vault id.
   */
  #refreshManifest(vaultId: string): void {
    void this.#find(ServiceTokens.VaultSubsystem)?.refreshVaultManifest(vaultDatabaseName(vaultId));
  }

  /**
   * The parts don't know this class. They get functions that publish through it, which is why the
   * event bus and the base class must be set up by the constructor before this runs.
   */
  #assembleParts(): DatastoreParts {
    const channels: DeletionChannels = {
      publish: (eventName, payload, options) => this.publish(eventName, payload, options),
      // For deletions, the invalidation brings the manifest refresh along, which the public method
      // of the same name leaves out.
      publishCacheInvalidation: (change) => {
        this.publishCacheInvalidation(change);
        this.#refreshManifest(change.vaultId);
      },
    };
    const toasts = new ToastPublisher(this.eventBus, SUBSYSTEM_NAME);
    return assembleDatastoreParts(this.#resolveServices(), channels, toasts);
  }

  /**
   * Reads go straight to the service or a part. Renaming, describing, setting properties or access
   * and deleting go through the same methods that the actions use, so the window and agents cause
   * the same events.
   */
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
    this.onIpcEvent(DatastoreIpcChannel.RENAME_DATASTORE, (request) => this.handleRenameDatastore(request));
    this.onIpcEvent(DatastoreIpcChannel.UPDATE_DESCRIPTION, (request) =>
      this.handleUpdateDatastoreDescription(request),
    );
    this.onIpcEvent(DatastoreIpcChannel.UPDATE_PROPERTY, (request) =>
      this.handleUpdateDatastoreProperty(request),
    );
    this.onIpcEvent(DatastoreIpcChannel.SET_AI_ACCESS, (request) => this.handleSetAiAccess(request));
    this.onIpcEvent(DatastoreIpcChannel.GET_AI_ACCESS, (request) => this.handleGetAiAccess(request));
    this.onIpcEvent(DatastoreIpcChannel.SET_DATASOURCE_AI_ACCESS, (request) =>
      this.#setDatasourceAiAccess(request),
    );
    // The parts are looked up when a request comes, whereas the service was taken once above.
    this.onIpcEvent(DatastoreIpcChannel.PREVIEW_DELETION, (request) => this.parts.deletions.preview(request));
    this.onIpcEvent(DatastoreIpcChannel.DELETE_DATASTORE, (request) => this.handleDeleteDatastore(request));
    this.onIpcEvent(DatastoreIpcChannel.BULK_DELETE, (request) =>
      this.parts.deletions.handleBulkDelete(request),
    );
    this.onIpcEvent(DatastoreIpcChannel.RESOLVE_RESOURCE, (request) => this.resolveResource(request));
    this.onIpcEvent(DatastoreIpcChannel.GET_EVENT_PACKAGE_MANIFEST, (request) =>
      this.parts.inspection.inspectEventPackage(request),
    );
    this.onIpcEvent(DatastoreIpcChannel.GET_EVALUATION_REPORT, (request) =>
      this.parts.inspection.readEvaluationReport(request),
    );
    this.#answerAboutHistory();
    this.#answerAboutSpace();
  }

  /**
   * The functions of reviews are handed over bare and so have to work without being called on
   * reviews. The methods of rewinds are wrapped, which keeps their object.
   */
  #answerAboutHistory(): void {
    const { reviews, rewinds } = this.parts;
    this.onIpcEvent(DatastoreIpcChannel.GET_TIMELINE, reviews.getTimeline);
    this.onIpcEvent(DatastoreIpcChannel.LIST_REWINDS, reviews.listRewinds);
    this.onIpcEvent(DatastoreIpcChannel.GET_CHANGES, reviews.getChanges);
    this.onIpcEvent(DatastoreIpcChannel.GET_FILE_CHANGES, reviews.getFileChanges);
    this.onIpcEvent(DatastoreIpcChannel.LIST_UNREPAIRABLE_FILES, reviews.listUnrepairableFiles);
    this.onIpcEvent(DatastoreIpcChannel.PREVIEW_REWIND, (request) => rewinds.previewRewind(request));
    this.onIpcEvent(DatastoreIpcChannel.REWIND, (request) => this.handleDatastoreRewind(request));
    // The answer says that the wish was passed on, not that a rewind has stopped.
    this.onIpcEvent(DatastoreIpcChannel.CANCEL_REWIND, async (wish) => {
      rewinds.cancel(wish);
      return { success: true as const };
    });
  }

  /**
   * Measuring and deleting kept files are handed over directly. The rest awaits upkeep.load() with
   * each request, so registering the handlers loads nothing.
   */
  #answerAboutSpace(): void {
    const { keptFiles, upkeep, storageUses } = this.parts;
    // One controller shared by optimizing, both kinds of pruning and checking the chains. A single
    // stop therefore reaches whichever of them hold its signal. The previews take no signal.
    let wanted = new AbortController();
    this.onIpcEvent(DatastoreIpcChannel.MEASURE_STORAGE, storageUses.measure);
    this.onIpcEvent(DatastoreIpcChannel.DELETE_KEPT_FILES, keptFiles.delete);
    this.onIpcEvent(DatastoreIpcChannel.DELETE_REPLACED_DATABASES, keptFiles.deleteReplaced);
    this.onIpcEvent(DatastoreIpcChannel.OPTIMIZE_STORAGE, async () =>
      (await upkeep.load()).maintenance.optimizeStorage({}, wanted.signal),
    );
    this.onIpcEvent(DatastoreIpcChannel.PREVIEW_PRUNE, async ({ vaultId }) =>
      (await upkeep.load()).snapshotPrunes.buildVaultPrunePreview(vaultId),
    );
    this.onIpcEvent(DatastoreIpcChannel.EXECUTE_PRUNE, async (request) =>
      (await upkeep.load()).snapshotPrunes.handlePruneAction(request, wanted.signal),
    );
    this.onIpcEvent(DatastoreIpcChannel.PREVIEW_TAIL_PRUNE, async (request) =>
      (await upkeep.load()).tailPrunes.previewTailPrune(request),
    );
    // The vault id goes separately, and the signal is put after the request's options so that none
    // of them can replace it.
    this.onIpcEvent(DatastoreIpcChannel.EXECUTE_TAIL_PRUNE, async ({ vaultId, ...options }) =>
      (await upkeep.load()).tailPrunes.executeTailPrune(vaultId, { ...options, signal: wanted.signal }),
    );
    this.onIpcEvent(DatastoreIpcChannel.VERIFY_CHAINS_NOW, async () =>
      (await upkeep.load()).maintenance.verifyDatastoreChains({}, wanted.signal),
    );
    // Abort first, then replace: an aborted controller stays aborted, and without a new one each
    // later run would start with a signal that already says stop. It succeeds also when nothing is
    // running.
    this.onIpcEvent(DatastoreIpcChannel.STOP_PRUNE, async () => {
      wanted.abort();
      wanted = new AbortController();
      return { success: true as const };
    });
  }

  /**
   * The file system is required and is resolved directly, without the fallback of #find. Context,
   * database and vectors may be missing; they are then passed on as undefined, and whoever needs
   * them has to check, as the deletion of datastores does.
   */
  #resolveServices(): DatastoreServices {
    const { vaultService } = DIContainer.getInstance().resolve(ServiceTokens.FileSystemInfra);
    const contextService = this.#find(ServiceTokens.ContextInfra)?.contextService;
    const dbInfra = this.#find(ServiceTokens.DatabaseInfra);
    const vectorInfra = this.#find(ServiceTokens.VectorInfrastructure);
    if (contextService) this.#logger.debug("[DatastoreSubsystem] Context service resolved from DI");
    if (dbInfra) this.#logger.debug("[DatastoreSubsystem] Database infrastructure resolved from DI");
    if (vectorInfra) this.#logger.debug("[DatastoreSubsystem] Vector infrastructure resolved from DI");
    return { vaultService, logger: this.#logger, contextService, dbInfra, vectorInfra };
  }

  /**
   * Looks up a service that may be absent. A missing binding is normal and gives undefined
   * silently; a binding that fails to resolve gives undefined too, but leaves a warning. Callers
   * cannot tell the two apart.
   */
  #find<Service>(token: ServiceToken<Service>): Service | undefined {
    const container = DIContainer.getInstance();
    try {
      return container.hasBinding(token) ? container.resolve(token) : undefined;
    } catch (error) {
      const details = { service: token.description, error: messageOf(error) };
      this.#logger.warn("[DatastoreSubsystem] Could not resolve dependencies from DI", details);
      return undefined;
    }
  }

  /**
   * #find already catches a failed lookup, so this catch is for register() itself. The subsystem
   * starts in either case.
   */
  #registerPersistableEvents(): void {
    try {
      const registry = this.#find(ServiceTokens.PersistableEventRegistry);
      registry?.register(DATASTORE_PERSISTABLE_EVENTS, SUBSYSTEM_NAME);
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#logger.warn("[DatastoreSubsystem] Failed to register persistable events", details);
    }
  }

  /**
   * Joins the handlers from the parts with the methods of this class; OwnHandlers makes sure that
   * the two together are complete. The arrow functions keep "this" when an action calls them.
   * Upkeep describes its own actions, which are offered separately.
   */
  #registerActions(): void {
    const handlers: DatastoreHandlers = {
      ...this.parts.history,
      ...this.parts.agentRewinds,
      handleDeleteDatastore: (request) => this.handleDeleteDatastore(request),
      handleRenameDatastore: (request) => this.handleRenameDatastore(request),
      handleUpdateDatastoreDescription: (request) => this.handleUpdateDatastoreDescription(request),
      handleUpdateDatastoreProperty: (request) => this.handleUpdateDatastoreProperty(request),
      handleSetAiAccess: (request) => this.handleSetAiAccess(request),
      handleGetAiAccess: (request) => this.handleGetAiAccess(request),
      handleListDatastores: (request) => this.handleListDatastores(request),
    };
    this.offerActions(buildDatastoreActions(handlers, this.service));
    this.offerActions(this.parts.upkeep.buildActions());
  }
}
