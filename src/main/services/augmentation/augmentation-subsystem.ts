/*
 * Connects the deriving of data from a vault's blocks with the rest of the main process. Import
 * and vault events, requests from the window and direct calls arrive here and go on to an
 * `AugmentationService`, or to `DerivedTexts` for texts and consents; both are imported and
 * created on first need, once for all callers. `initialize` subscribes first and waits for the end
 * of the start before it sets up the rest. Changes go back as events that name the queries to
 * renew. After an await, a flag set by `shutdown` tells whether work may still begin.
 */
import { z } from "zod";
import { AugmentationEventType, AugmentationIpcChannel } from "../../../../shared/channels/augmentation.ts";
import { DataGridEventType } from "../../../../shared/channels/data-grid.ts";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { ImportV2EventType } from "../../../../shared/channels/import.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type { CacheInvalidation } from "../../../../shared/data-grid/data-grid-requests.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { type BusEvent, createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { vaultDatabaseName, vaultDatabaseNames } from "../../database/vault-names.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { augmentationChannelConfig } from "./augmentation-channel-config.ts";
import type { ActiveVaultRecord, AugmentationService, OwedRewindsRequest } from "./augmentation-service.ts";
import type { AugmentationSourceType, AugmentationType } from "./jobs/augmentation-job.ts";
import type { AugmentationRunner } from "./jobs/augmentation-runner.ts";
import type { RecoveryOptions } from "./jobs/context-snapshot.ts";
import { createListJobsAction } from "./jobs/job-listing.ts";
import { createTempDbCleanupAction } from "./jobs/temp-db-cleanup-action.ts";
import type { TempDbConsumerRegistry } from "./jobs/temp-db-consumer-registry.ts";
import type {
  AugmentationHost,
  JobSourceConfig,
  OperationLoader,
} from "./operations/augmentation-operation.ts";
import {
  type ImportOperationCompleted,
  ImportOperationCompletedSchema,
} from "./operations/import-operation-completed.ts";
import type { OwedRewindsOutcome } from "./owed/owed-rewinds.ts";
import type { DerivedTexts } from "./texts/derived-texts.ts";
import { separateTextsClosedBefore } from "./texts/separate-closed-texts.ts";
import { createTextActions, registerTextWork } from "./texts/text-actions.ts";

/**
 * What the subsystem gets at construction. The connection manager is narrowed to the one method
 * needed, `tempDbs` serves both the service and the clean-up action, and a missing `recovery`
 * becomes an empty object in `#createService`.
 */
export interface AugmentationParts {
  readonly connectionManager: Pick<ConnectionManager, "getConnection">;
  readonly tempDbs: TempDbConsumerRegistry;
  /** What runs after each import, in this order. */
  readonly operations: readonly OperationLoader[];
  readonly recovery?: RecoveryOptions;
  /** Comes when the vaults can be worked with and the start has nothing more urgent to do. */
  readonly whenReady: () => Promise<void>;
}

/**
 * Reads the vault's id from an AI access event. Parsing throws when `vaultId` is missing or not a
 * string.
 */
const VaultSchema = z.object({ vaultId: z.string() });

/** What the window's queries of jobs are named after. */
const JOBS = "augmentation-jobs";
/**
 * Runs at minute 0 of every sixth hour, so at 0:00, 6:00, 12:00 and 18:00 local time.
 */
const CLEANUP_TASK = {
  id: "tempdb-cleanup-expired",
  name: "TempDB Cleanup Expired",
  cronExpression: "0 */6 * * *",
  timezone: "local",
  enabled: true,
  actionId: "system.tempdb.cleanupExpired",
  actionInput: {},
  taskKind: "system",
};

/**
 * Through which the others reach all that derives vectors, relations and the like from a vault's blocks, once these are
 * written. The work itself is loaded when there is some, or when the start is over.
 */
export class AugmentationSubsystem
  extends SubSystemBaseClass<typeof augmentationChannelConfig>
  implements AugmentationHost
{
  readonly #parts: AugmentationParts;
  /**
   * The service is given this same map. A second runner for a type replaces the first.
   */
  readonly #runners = new Map<AugmentationType, AugmentationRunner>();
  readonly #unsubscribers: (() => void)[] = [];
  /**
   * Resolved by `shutdown`, so that nobody hangs in `#whenReady` when the application ends during
   * the start.
   */
  readonly #stopping = Promise.withResolvers<void>();
  /**
   * The creation under way or done, shared by all callers. It is cleared on failure, so that a
   * later call can try again.
   */
  #loading: Promise<AugmentationService> | undefined;
  /**
   * Set only when the service is complete. It is for methods that answer without waiting, or that
   * have nothing to do when no service was needed so far.
   */
  #service: AugmentationService | undefined;
  #texts: Promise<DerivedTexts> | undefined;
  /**
   * Never goes back to false. Methods look at it after an await, because the shutdown may have
   * begun meanwhile.
   */
  #runtimeShutdownInProgress = false;

  constructor(eventBus: CentralEventBus, parts: AugmentationParts) {
    super(eventBus, { subsystemName: "augmentation", channelConfig: augmentationChannelConfig });
    this.#parts = parts;
  }

  /** Takes until after the start, which doesn't wait for it. */
  override async initialize(): Promise<void> {
    await super.initialize();
    // Both come before the wait, so that no request or import made during the start is lost. Such
    // a call loads the service early.
    this.#answerRequests();
    this.#followImportsAndVaults();
    await this.#whenReady();
    // The wait also ends on a shutdown, and then nothing below may be set up any more.
    if (this.#runtimeShutdownInProgress) return;
    this.#offerActions();
    await this.#registerTempDbCleanupTask();
    // When the service can't be created, this rejects and `initialize` with it, and
    // `SERVICE_INITIALIZED` is not published.
    await this.#bindActiveVault();
    this.publish(AugmentationEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
    this.logger.info("AugmentationSubsystem initialized", { registeredRunners: [...this.#runners.keys()] });
  }

  /** Running jobs go on at the next start. Fails when they don't stop in time. */
  override async shutdown(): Promise<void> {
    // Flag and promise are both set before the first await, so whoever wakes up from `#whenReady`
    // finds the flag already true.
    this.#runtimeShutdownInProgress = true;
    this.#stopping.resolve();
    // `splice(0)` empties the list while handing it over, so a repeated shutdown doesn't
    // unsubscribe anything twice. It comes before the jobs are stopped, so that no new import
    // brings further work.
    for (const unsubscribe of this.#unsubscribers.splice(0)) unsubscribe();
    await this.stopJobs();
    await super.shutdown();
    this.logger.info("AugmentationSubsystem shut down");
  }

  /** For an application that its user still has to close. Running jobs go on at the next start. */
  async stopJobs(): Promise<void> {
    // Waits for a creation under way but starts none, as without a service there are no jobs to
    // stop. A failed creation counts as no service. When the shutdown falls into the creation,
    // `#createService` has already shut the service down, so its `shutdown` must bear a second
    // call.
    const service = await this.#loading?.catch(() => undefined);
    await service?.shutdown();
  }

  /** For whoever has deleted them: texts that are still being written go to nobody any more. */
  async readConsentsAnew(): Promise<void> {
    // Texts that were never loaded have nothing in writing, so they aren't loaded for this.
    (await this.#texts)?.readConsentsAnew();
  }

  registerRunner(augmentationType: AugmentationType, runner: AugmentationRunner): void {
    this.#runners.set(augmentationType, runner);
  }

  async createAndRunJob(
    augmentationType: AugmentationType,
    sourceConfig: JobSourceConfig,
    contextSnapshot: string,
    configJson?: string,
  ): Promise<string | null> {
    // Doesn't wait for the end of the start: whoever asks for a job gets the service loaded at
    // once.
    const service = await this.#load();
    return service.createAndRunJob(augmentationType, sourceConfig, contextSnapshot, configJson);
  }

  /**
   * Ends what is being derived from a datastore, and forgets what was still to be. Jobs of the excluded source type go
   * on.
   */
  async cancelJobsForDatastore(
    vaultId: string,
    datastoreGuid: string,
    options?: { readonly excludeSourceType?: AugmentationSourceType },
  ): Promise<{ readonly cancelled: number }> {
    // Loads the service even when nothing is running, because jobs and waiting imports can be left
    // from an earlier run of the application.
    return (await this.#load()).cancelJobsForDatastore(vaultId, datastoreGuid, options);
  }

  /** Ends the jobs of datastores that are no more. `liveGuids` names all that the vault has. */
  async reapJobsForMissingDatastores(vaultId: string, liveGuids: ReadonlySet<string>): Promise<number> {
    return (await this.#load()).reapJobsForMissingDatastores(vaultId, liveGuids);
  }

  /** Derives anew what a datastore's way back to an earlier state has changed. */
  async reaugmentRewind(event: ImportOperationCompleted, onlyConsumers?: ReadonlySet<string>): Promise<void> {
    return (await this.#load()).reaugmentRewind(event, onlyConsumers);
  }

  /** Does what earlier calls of `reaugmentRewind` have not come to, once the start is over. */
  async reaugmentOwedRewinds(request: OwedRewindsRequest): Promise<OwedRewindsOutcome> {
    // Waits before loading, so that owed work doesn't compete with the start. If a shutdown ended
    // the wait, a service created only now is shut down before it is handed out.
    await this.#whenReady();
    return (await this.#load()).reaugmentOwedRewinds(request);
  }

  /** For who is about to delete a vault: ends all work with it, and waits for that. */
  async leaveVault(vaultId: string): Promise<void> {
    await this.#service?.leaveVault(vaultId);
  }

  /** Keeps embedding jobs away from a vault, once those that run have ended. Fails when they take too long. */
  async acquireSwitchLock(vaultId: string, timeoutMs?: number): Promise<void> {
    // Loads the service when there is none, since the lock also has to stop embedding jobs that
    // come later.
    await (await this.#load()).acquireSwitchLock(vaultId, timeoutMs);
  }

  releaseSwitchLock(vaultId: string): void {
    // A lock can only be taken through a loaded service, so without one there is nothing to
    // release.
    this.#service?.releaseSwitchLock(vaultId);
  }

  /** For whoever has cleared out of the way what a vault's imports waited for. */
  deriveOwed(vaultId: string): void {
    // Does nothing as long as no service is loaded.
    this.#service?.deriveOwed(vaultId);
  }

  isSwitchInProgress(vaultId: string): boolean {
    // Without a service nobody can hold a lock, so the answer is false. The same reasoning gives
    // false for running jobs in the two methods below.
    return this.#service?.isSwitchInProgress(vaultId) ?? false;
  }

  /** In the active vault. */
  hasActiveEmbeddingJob(): boolean {
    return this.#service?.hasActiveEmbeddingJob() ?? false;
  }

  hasActiveEmbeddingJobForVault(vaultId: string): boolean {
    return this.#service?.hasActiveEmbeddingJobForVault(vaultId) ?? false;
  }

  /** Also comes when the application ends before. */
  async #whenReady(): Promise<void> {
    // Only says that waiting is over, not why, so callers that set something up check
    // `#runtimeShutdownInProgress` afterwards. A rejection of the given `whenReady` reaches the
    // caller.
    await Promise.race([this.#parts.whenReady(), this.#stopping.promise]);
  }

  /**
   * Each handler loads what it needs when a request comes, so registering them costs the start
   * next to nothing.
   */
  #answerRequests(): void {
    this.onIpcEvent(AugmentationIpcChannel.GET_JOBS, async (request) =>
      (await this.#load()).getJobs(request),
    );
    this.onIpcEvent(AugmentationIpcChannel.CANCEL_JOB, async (request) =>
      (await this.#load()).handleCancelJob(request),
    );
    this.onIpcEvent(AugmentationIpcChannel.PAUSE_JOB, async (request) =>
      (await this.#load()).handlePauseJob(request),
    );
    this.onIpcEvent(AugmentationIpcChannel.RESUME_JOB, async (request) =>
      (await this.#load()).handleResumeJob(request),
    );
    // Consents and texts go through `#loadTexts`, so that managing them doesn't load the service
    // for jobs. Granting and revoking share one method and differ only in its last argument.
    const { GRANT_EGRESS_CONSENT, REVOKE_EGRESS_CONSENT, GET_EGRESS_CONSENT } = AugmentationIpcChannel;
    this.onIpcEvent(GRANT_EGRESS_CONSENT, async (request) =>
      (await this.#loadTexts()).handleEgressConsentMutation(request, "grant"),
    );
    this.onIpcEvent(REVOKE_EGRESS_CONSENT, async (request) =>
      (await this.#loadTexts()).handleEgressConsentMutation(request, "revoke"),
    );
    this.onIpcEvent(GET_EGRESS_CONSENT, async (request) =>
      (await this.#loadTexts()).handleGetEgressConsent(request),
    );
    this.onIpcEvent(AugmentationIpcChannel.LIST_EGRESS_CONSENTS, async () =>
      (await this.#loadTexts()).listConsents(),
    );
    this.onIpcEvent(AugmentationIpcChannel.PLAN_TEXTS, async (request) =>
      (await this.#loadTexts()).plan(request),
    );
    this.onIpcEvent(AugmentationIpcChannel.GET_KEPT_TEXTS, async (request) =>
      (await this.#loadTexts()).readKept(request),
    );
    this.onIpcEvent(AugmentationIpcChannel.LIST_TEXT_JOBS, async () => (await this.#loadTexts()).listJobs());
  }

  #followImportsAndVaults(): void {
    const { OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED } = ImportV2EventType;
    for (const eventName of [OPERATION_COMPLETED, UPDATE_OPERATION_COMPLETED]) {
      // The bus gets no promise to wait for. That is all right because `#onImport` catches its own
      // failures, so no rejection is left unhandled.
      this.#unsubscribers.push(this.eventBus.subscribe(eventName, (event) => void this.#onImport(event)));
    }
    const { AI_ACCESS_UPDATED, DATASOURCE_AI_ACCESS_UPDATED } = DatastoreEventType;
    for (const eventName of [AI_ACCESS_UPDATED, DATASOURCE_AI_ACCESS_UPDATED]) {
      // What was derived from a source has moved with it.
      const onAccess = ({ data }: BusEvent) => this.#announceTexts(VaultSchema.parse(data).vaultId);
      this.#unsubscribers.push(this.eventBus.subscribe(eventName, onAccess));
    }
    // Ignores which vault the event names. `#bindActiveVault` asks for the active one when it
    // runs, so after two quick changes the later vault counts.
    const onVault = () => void this.#onVaultSelected();
    this.#unsubscribers.push(this.eventBus.subscribe(VaultEventType.VAULT_SELECTED, onVault));
  }

  async #onImport({ data }: BusEvent): Promise<void> {
    // A payload that doesn't fit is logged and dropped, instead of throwing into the bus.
    const completion = ImportOperationCompletedSchema.safeParse(data);
    if (!completion.success) {
      const { message: error } = completion.error;
      this.logger.warn("Invalid import completion event payload", { error });
      return;
    }
    try {
      // A failure to load the service ends in the same catch as a failure to handle the import. As
      // `#load` forgets a failed attempt, the next import tries again.
      await (await this.#load()).onImportCompleted(completion.data);
    } catch (failure) {
      const error = messageOf(failure);
      this.logger.error("Error handling import completion for augmentation", { error });
      const details = { error, context: "onImportCompleted", timestamp: Date.now() };
      this.publish(AugmentationEventType.SERVICE_ERROR, details);
    }
  }

  async #onVaultSelected(): Promise<void> {
    try {
      // A vault selected during the start is bound both from here and from `initialize`, at about
      // the same time, so `ensureActiveVaultBound` has to bear repeated calls.
      await this.#whenReady();
      if (!this.#runtimeShutdownInProgress) await this.#bindActiveVault();
    } catch (error) {
      this.logger.error("Error handling vault activation", { error: messageOf(error) });
    }
  }

  async #bindActiveVault(): Promise<void> {
    await (await this.#load()).ensureActiveVaultBound();
    // Asked for after the binding, as the vault may have changed during that await. When none is
    // active, or the active one is being deleted, there is nothing to separate.
    const vault = await findActiveVault();
    if (vault) await this.#separateTextsClosedBefore(vault.id);
  }

  async #separateTextsClosedBefore(vaultId: string): Promise<void> {
    try {
      // Handed over as a function, so that the flag is checked at the moment a connection is asked
      // for and not before.
      const connect = () => {
        // It would open the vault again, and nobody would close that.
        if (this.#runtimeShutdownInProgress) throw new Error("The application ends");
        return this.#connect(vaultId);
      };
      // The window only has to read anew when the separation reports a change.
      if (await separateTextsClosedBefore(connect)) this.#announceTexts(vaultId);
    } catch (failure) {
      // During a shutdown the failure can be the one thrown by `connect` above, which is expected
      // and not worth an error in the log. Other failures are logged but not passed on, so the
      // vault stays bound and `initialize` goes on.
      if (this.#runtimeShutdownInProgress) return;
      const error = messageOf(failure);
      this.logger.error("The AI can still read what was derived from a closed source", { vaultId, error });
    }
  }

  #offerActions(): void {
    // Offering the action loads nothing; the service is fetched when somebody runs it.
    const listJobs = createListJobsAction(async (request) => (await this.#load()).getJobs(request));
    const cleanUp = createTempDbCleanupAction({
      cleanup: (vaultId) => this.#parts.tempDbs.cleanupExpired(vaultId),
      // Looked up at each call and not remembered, as the user may have changed the vault between
      // two clean-ups.
      getActiveVaultId: () => findService(ServiceTokens.VaultSubsystem)?.getActiveVaultId(),
      logger: this.logger,
    });
    this.offerActions([listJobs, cleanUp] as ActionDefinition[]);
    const workRuntime = findService(ServiceTokens.ActionWorkRuntime);
    // The actions for texts need this runtime. Without it, only the two actions above are offered.
    if (!workRuntime) return;
    const texts = { getTexts: () => this.#loadTexts(), workRuntime };
    this.offerActions(createTextActions(texts));
    registerTextWork(texts);
  }

  async #registerTempDbCleanupTask(): Promise<void> {
    const scheduler = findService(ServiceTokens.SchedulerSubsystem);
    // The scheduler is optional. Without it the clean-up has no schedule, but its action has been
    // offered all the same.
    if (!scheduler) {
      const event = "tempdb-cleanup-task-skipped-no-scheduler";
      this.logger.debug("TempDB cleanup task scheduling skipped — no scheduler", { event });
      return;
    }
    const { cronExpression } = CLEANUP_TASK;
    try {
      // A failed declaration ends in a warning, so that a missing schedule doesn't keep the
      // subsystem from starting.
      await scheduler.declareTask(CLEANUP_TASK);
      const event = "tempdb-cleanup-task-registered";
      this.logger.info("TempDB cleanup task registered", { event, cronExpression });
    } catch (error) {
      const event = "tempdb-cleanup-task-register-failed";
      this.logger.warn("TempDB cleanup task registration failed", { event, error: messageOf(error) });
    }
  }

  /**
   * The field is assigned before anything is awaited, so callers that come together share one
   * creation and never get two services. On failure all of them get the error, and the cleared
   * field lets the next call start afresh.
   */
  #load(): Promise<AugmentationService> {
    this.#loading ??= this.#createService().catch((error) => {
      this.#loading = undefined;
      throw error;
    });
    return this.#loading;
  }

  async #createService(): Promise<AugmentationService> {
    // At the top of the module the class is imported as a type only, which leaves nothing at run
    // time. This import brings in the code itself, and keeps it out of the start.
    const { AugmentationService } = await import("./augmentation-service.ts");
    const { tempDbs, operations, recovery = {} } = this.#parts;
    const service = new AugmentationService({
      tempDbs,
      operations,
      findActiveVault,
      connect: (vaultId) => this.#connect(vaultId),
      registerRunner: (type, runner) => this.registerRunner(type, runner),
      services: {
        runners: this.#runners,
        recovery,
        logger: this.logger,
        publish: (eventName, payload) => this.publish(eventName, payload),
        announceChange: (vaultId) => this.#announceChange(vaultId, JOBS),
        // Other services are looked up when they are needed, so one that is registered after this
        // point is still found. Without an encryption service, encryption counts as unavailable.
        getExecutionContext: () => findService(ServiceTokens.ContextInfra)?.appContext,
        isEncryptionAvailable: () =>
          findService(ServiceTokens.EncryptionService)?.isEncryptionAvailable() ?? false,
      },
    });
    // A shutdown may have begun during the import above. The service is then closed before anyone
    // gets hold of it, and otherwise its operations are registered before the first caller can use
    // it.
    if (this.#runtimeShutdownInProgress) await service.shutdown();
    else await service.registerAugmentationOperations();
    // Comes last, so that methods which read `#service` directly never meet one whose operations
    // are still being registered. If registering fails, the field stays undefined.
    this.#service = service;
    return service;
  }

  /**
   * Shares and retries one creation in the way `#load` does, but independently of it: a failure of
   * one leaves the other usable.
   */
  #loadTexts(): Promise<DerivedTexts> {
    this.#texts ??= this.#createTexts().catch((error) => {
      this.#texts = undefined;
      throw error;
    });
    return this.#texts;
  }

  async #createTexts(): Promise<DerivedTexts> {
    // The two modules don't depend on each other here, so they are loaded side by side.
    const [{ DerivedTexts }, { createTextServices }] = await Promise.all([
      import("./texts/derived-texts.ts"),
      import("./texts/create-text-services.ts"),
    ]);
    const services = createTextServices({
      connect: (vaultId) => this.#connect(vaultId),
      publishBlocksInvalidation: (vaultId) => this.#announceTexts(vaultId),
      eventBus: this.eventBus,
      logger: this.logger,
    });
    return new DerivedTexts(services);
  }

  /**
   * Asks the manager each time and keeps no connection, since a vault can be closed between two
   * uses. A call may open the vault again, which is why `#separateTextsClosedBefore` checks for a
   * shutdown first.
   */
  #connect(vaultId: string): QueryConnection {
    return this.#parts.connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  }

  /**
   * Sends two events: one has the window renew its queries of blocks and datastores, the other is
   * for those who follow texts. It is also used when AI access changes, so `TEXT_KEPT` doesn't
   * prove that a new text was written.
   */
  #announceTexts(vaultId: string): void {
    this.#announceChange(vaultId, "blocks", "datastores");
    this.publish(AugmentationEventType.TEXT_KEPT, { vaultId });
  }

  /**
   * The entities name the queries to renew. A change of jobs sends `["augmentation-jobs"]`, a
   * change of texts `["blocks", "datastores"]`.
   */
  #announceChange(vaultId: string, ...entities: string[]): void {
    // `database` is the name from `vaultDatabaseName`, whereas `#connect` uses the `blocks` entry
    // of `vaultDatabaseNames`. The two are not to be mixed up.
    const data: CacheInvalidation = {
      database: vaultDatabaseName(vaultId),
      entities,
      operation: "update",
      timestamp: Date.now(),
    };
    this.eventBus.publish(
      createBusEvent({
        type: DataGridEventType.CACHE_INVALIDATE,
        category: "SYSTEM",
        severity: "info",
        data,
        metadata: { source: this.getSubsystemName() },
      }),
    );
  }
}

/**
 * Used here and handed to the service, so both agree on which vault may be worked with.
 */
async function findActiveVault(): Promise<ActiveVaultRecord | undefined> {
  const vaults = findService(ServiceTokens.VaultSubsystem);
  const vaultId = vaults?.getActiveVaultId();
  // A vault that is being deleted counts as not active, so that no new work begins with it. The
  // same answer covers a missing vault subsystem and no vault being open.
  if (!vaults || !vaultId || vaults.isBeingDeleted(vaultId)) return undefined;
  return vaults.getVaultService().getVaultInfo(vaultId);
}
