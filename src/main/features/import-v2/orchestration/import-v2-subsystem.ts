import { V2TestIpcChannel } from "../../../../../shared/channels/import.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import {
  type DeletionConsent,
  DeletionConsentSchema,
} from "../../../../../shared/imports/deletion-consent.ts";
import type {
  ImportAcknowledgment,
  ImportCancellation,
  ImportStatus,
} from "../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportTrigger } from "../../../../../shared/imports/import-events.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type {
  LocalAiAppHomeDiscovery,
  LocalAiResyncResponse,
  LocalAiSyncStatus,
} from "../../../../../shared/imports/local-ai.ts";
import type { ReprocessRequest } from "../../../../../shared/imports/reprocess.ts";
import type {
  RetryInterruptedImportResult,
  RetryInterruptedRequest,
} from "../../../../../shared/imports/retry-interrupted.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { PowerManagementSubsystem } from "../../../services/power-management/power-management-subsystem.ts";
import type { V2PluginInfo } from "../pipeline/v2-plugin-registry.ts";
import type { ActiveImport } from "./active-import.ts";
import { chooseTemporaryFolder } from "./choose-temporary-folder.ts";
import { datastoreGuidOf } from "./datastore-guid-of.ts";
import { importChannelConfig } from "./import-channel-config.ts";
import type { ImportStartOptions } from "./import-intake.ts";
import type { ImportParts } from "./import-parts.ts";
import { ImportSources } from "./schedules/import-sources.ts";

export interface ImportOptions {
  readonly tempDir?: string;
  readonly maxConcurrentImports?: number;
  readonly maxQueuedImports?: number;
  /** Another one than the application's, which tests give importers of their own. */
  readonly workerScript?: string;
}

interface OneImport {
  readonly importId: string;
}

/** Starts an import exactly as the window does. */
export interface ImportStarter {
  handleStartImport(
    input: ImportInput,
    options?: Pick<ImportStartOptions, "beforeWork">,
  ): Promise<ImportAcknowledgment>;
}

const DEFAULT_CONCURRENT_IMPORTS = 3;
const DEFAULT_QUEUED_IMPORTS = 10_000;

/** Brings the user's records into their vaults, and tells how far each import has got. */
export class ImportV2Subsystem
  extends SubSystemBaseClass<typeof importChannelConfig>
  implements ImportStarter
{
  readonly sources = new ImportSources(() => this.#parts?.imports.list() ?? []);
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2");
  #crossSubsystemUnsubscribers: readonly (() => void)[] = [];
  #options: ImportOptions = {};
  #loading: Promise<ImportParts> | undefined;
  #parts: ImportParts | undefined;
  #shutdownRun: Promise<void> | undefined;

  constructor(eventBus: CentralEventBus) {
    super(eventBus, { subsystemName: "import-v2-subsystem", channelConfig: importChannelConfig });
  }

  override async initialize(options: ImportOptions = {}): Promise<void> {
    this.#options = options;
    await super.initialize();
    this.#setupIpcHandlers();
    this.sources.answerRequests(this);
    this.#crossSubsystemUnsubscribers = [
      this.eventBus.subscribe(VaultEventType.VAULT_SELECTED, ({ data }) => {
        void this.#reportInterruptedImports((data as { readonly vault: { readonly id: string } }).vault.id);
      }),
    ];
    // It may have been selected before anybody listened.
    const activeVaultId = findService(ServiceTokens.VaultSubsystem)?.getActiveVaultId();
    if (activeVaultId) void this.#reportInterruptedImports(activeVaultId);
  }

  async handleGetPlugins(): Promise<V2PluginInfo[]> {
    const { getV2PluginRegistry } = await import("../pipeline/v2-plugin-registry.ts");
    return getV2PluginRegistry().getAvailablePlugins();
  }

  async handleStartImport(input: ImportInput, options?: ImportStartOptions): Promise<ImportAcknowledgment> {
    const { intake } = await this.#load();
    return intake.handleStartImport(input, options);
  }

  /** Imports a datastore again from its archived or its live source. */
  async handleReprocess(request: ReprocessRequest, consent?: DeletionConsent): Promise<ImportAcknowledgment> {
    const { reprocessor } = await this.#load();
    return reprocessor.handleReprocess(request, { consent });
  }

  async handleRetryInterrupted(request: RetryInterruptedRequest): Promise<RetryInterruptedImportResult> {
    const { retries } = await this.#load();
    return retries.handleRetryInterrupted(request);
  }

  /** Starts a first import once more that did not come to its end. */
  async retryInterruptedImport(
    datastoreGuid: string,
    options: { readonly triggeredBy: ImportTrigger },
  ): Promise<RetryInterruptedImportResult> {
    const { retries } = await this.#load();
    return retries.retryInterruptedImport(datastoreGuid, options);
  }

  /** Null when the import neither waits nor runs. */
  handleGetStatus({ importId }: OneImport): ImportStatus | null {
    return this.#parts?.imports.describe(importId) ?? null;
  }

  /** What an import or a batch that waits or runs was asked to do, and in which vault. */
  findInput(importId: string): (ImportInput & { readonly vaultId: string }) | undefined {
    return this.#parts?.canceller.findInput(importId);
  }

  async handleCancelImport({ importId }: OneImport): Promise<ImportCancellation> {
    const { canceller } = await this.#load();
    return canceller.handleCancelImport(importId);
  }

  /** Finds out where a coding assistant keeps its records on this machine. */
  async handleLocalAiDiscoverAppHome(request: unknown): Promise<LocalAiAppHomeDiscovery> {
    const { handleLocalAiDiscoveryRequest, LocalAiAppHomeDiscoveryService } = await import(
      "./local-ai/app-home-discovery.ts"
    );
    const service = new LocalAiAppHomeDiscoveryService(globalThis.INTERFACE_API.INTERFACE_FILE_SYSTEM);
    return handleLocalAiDiscoveryRequest(service, request);
  }

  async handleGetLocalAiSyncStatus(request: unknown): Promise<LocalAiSyncStatus> {
    const { getLocalAiSyncStatus } = await import("./local-ai/sync-status.ts");
    return getLocalAiSyncStatus(request, this.#logger);
  }

  /** Answers once the datastore is up to date, or says why it is not. */
  async handleLocalAiResync(request: unknown): Promise<LocalAiResyncResponse> {
    const { resyncLocalAi } = await import("./local-ai/resync.ts");
    return resyncLocalAi(request, this.#logger);
  }

  /** For those who import what the user has not picked by hand. */
  getImportStarter(): ImportStarter {
    return { handleStartImport: (input, options) => this.handleStartImport(input, options) };
  }

  /** Whether an import, update or reparse of the vault waits or runs. */
  isImportingInto(vaultId: string): boolean {
    return this.#parts?.imports.isImportingInto(vaultId) ?? false;
  }

  /** The datastores whose imports the user would have to begin again if the application ended now. */
  listUnfinishedNames(): readonly string[] {
    const imports = this.#parts?.imports.list() ?? [];
    return imports
      .filter(({ failed, result }) => !failed && !result)
      .filter((active) => !isTakenUpAnew(active))
      .map(({ input }) => input.datastoreName);
  }

  /** Those that are still to tell how they end. Their changes may be recorded by then. */
  listUnfinishedIds(): readonly string[] {
    const imports = this.#parts?.imports.list() ?? [];
    return imports.filter(({ failed }) => !failed).map(({ importId }) => importId);
  }

  /** Gives the id of the one that changes the datastore, or is going to. What has failed changes nothing any more. */
  findImportInto(datastoreGuid: string): string | undefined {
    const imports = this.#parts?.imports.list() ?? [];
    return imports.find((active) => !active.failed && datastoreGuidOf(active) === datastoreGuid)?.importId;
  }

  /** Cancels them, and waits until none works on the vault any more. */
  async cancelImportsInto(vaultId: string): Promise<void> {
    await this.#parts?.canceller.cancelImportsInto(vaultId);
  }

  /** Settles what a sleep of the machine has suspended. */
  flushSuspendedOnQuit(): void {
    this.#parts?.power.settleSuspended();
  }

  override shutdown(): Promise<void> {
    this.#shutdownRun ??= this.#stop().finally(() => {
      this.#shutdownRun = undefined;
    });
    return this.#shutdownRun;
  }

  /** Most of it is loaded only now, since the first window does without. */
  #load(): Promise<ImportParts> {
    this.ensureInitialized();
    this.#loading ??= this.#assembleParts();
    return this.#loading;
  }

  async #assembleParts(): Promise<ImportParts> {
    const { assembleImportParts } = await import("./import-parts.ts");
    const {
      maxConcurrentImports = DEFAULT_CONCURRENT_IMPORTS,
      maxQueuedImports = DEFAULT_QUEUED_IMPORTS,
      workerScript,
    } = this.#options;
    this.#parts = assembleImportParts({
      tempDir: this.#options.tempDir ?? chooseTemporaryFolder(),
      workerScript,
      limits: {
        maxConcurrentImports: Math.max(1, maxConcurrentImports),
        maxQueuedImports: Math.max(1, maxQueuedImports),
      },
      logger: this.#logger,
      publish: (eventName, payload, options) => this.publish(eventName, payload, options),
    });
    const { power } = this.#parts;
    power.use(this.#resolvePowerSubsystem());
    this.#crossSubsystemUnsubscribers = [
      ...this.#crossSubsystemUnsubscribers,
      ...power.subscribeToOsPowerEvents(this.eventBus),
    ];
    return this.#parts;
  }

  async #reportInterruptedImports(vaultId: string): Promise<void> {
    try {
      const { recovery } = await this.#load();
      await recovery.handleVaultSelectedForRecovery(vaultId);
    } catch (error) {
      this.#logger.error("Interrupted imports could not be looked for", { vaultId, error });
    }
  }

  async #stop(): Promise<void> {
    this.sources.shutdown();
    const parts = await this.#loading?.catch(() => undefined);
    for (const unsubscribe of this.#crossSubsystemUnsubscribers) {
      try {
        unsubscribe();
      } catch (error) {
        this.#logger.error("Error unsubscribing cross-subsystem event handler", { error });
      }
    }
    this.#crossSubsystemUnsubscribers = [];
    await parts?.shutdown();
    await super.shutdown();
  }

  #setupIpcHandlers(): void {
    this.onIpcEvent(V2TestIpcChannel.GET_PLUGINS, () => this.handleGetPlugins());
    this.onIpcEvent(V2TestIpcChannel.START_IMPORT, (request) =>
      this.handleStartImport(request as ImportInput, {
        consent: readConsent(request),
        isFromForm: (request as ImportInput).isFromForm === true,
      }),
    );
    this.onIpcEvent(V2TestIpcChannel.FIND_SOURCE_OF_EXPORT, async (request) => {
      const { findSourceOfExport } = await import("../accounts/find-source-of-export.ts");
      return findSourceOfExport(request);
    });
    this.onIpcEvent(V2TestIpcChannel.GET_STATUS, (request) => this.handleGetStatus(request));
    this.onIpcEvent(V2TestIpcChannel.CANCEL_IMPORT, (request) => this.handleCancelImport(request));
    this.onIpcEvent(V2TestIpcChannel.REPROCESS, (request) =>
      this.handleReprocess(request as ReprocessRequest, readConsent(request)),
    );
    this.onIpcEvent(V2TestIpcChannel.LOCAL_AI_DISCOVER_APP_HOME, (request) =>
      this.handleLocalAiDiscoverAppHome(request),
    );
    this.onIpcEvent(V2TestIpcChannel.LOCAL_AI_GET_SYNC_STATUS, (request) =>
      this.handleGetLocalAiSyncStatus(request),
    );
    this.onIpcEvent(V2TestIpcChannel.LOCAL_AI_RESYNC, (request) => this.handleLocalAiResync(request));
    this.onIpcEvent(V2TestIpcChannel.RETRY_INTERRUPTED, (request) =>
      this.handleRetryInterrupted(request as RetryInterruptedRequest),
    );
  }

  #resolvePowerSubsystem(): PowerManagementSubsystem | undefined {
    try {
      const power = findService(ServiceTokens.PowerManagementSubsystem);
      if (power) return power;
      const message =
        "resolvePowerSubsystem: PowerManagementSubsystem not bound — power management disabled for this session";
      this.#logger.warn(message, { reason: "binding-missing" });
    } catch (error) {
      this.#logger.error("Failed to resolve PowerManagementSubsystem", { error });
    }
    return undefined;
  }
}

/** The inbox and schedules ask once more for what had not begun, but for what somebody wanted at once. */
function isTakenUpAnew({ input, queueMetadata }: ActiveImport): boolean {
  const isAskedFor = input.importType === "manual" || input.metadata?.triggeredBy === "user";
  return !isAskedFor && queueMetadata.gateAcquiredAt === undefined;
}

/** Only of what the window asks: whoever else imports something has nobody who could confirm it. */
function readConsent(request: unknown): DeletionConsent | undefined {
  return DeletionConsentSchema.safeParse(request).data;
}
