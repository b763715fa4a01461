import { V2TestIpcChannel } from "../../../../../../shared/channels/import.ts";
import type {
  ChromiumBookmarkDiscoveryResponse,
  ImportedChromiumBookmarkProfile,
  ImportedChromiumBookmarkProfilesResponse,
  ImportedRoamGraph,
  ImportedRoamGraphsResponse,
  RoamGraphDiscoveryResponse,
} from "../../../../../../shared/imports/found-sources.ts";
import type {
  ScheduleCreation,
  ScheduleHandlerName,
} from "../../../../../../shared/imports/schedule-requests.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { SubSystemBaseClass } from "../../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ActiveImport } from "../active-import.ts";
import type { ChromiumBookmarkDiscoveryService } from "../discovery/chromium-bookmark-discovery-service.ts";
import {
  discoverRoamGraphsForWindow,
  type RoamDiscoveryService,
} from "../discovery/roam-discovery-service.ts";
import { getRoamLocalAssetsBasePath } from "../discovery/roam-local-assets.ts";
import { SourceDiscovery } from "../discovery/source-discovery.ts";
import type { importChannelConfig } from "../import-channel-config.ts";
import { ScheduledImportTasks } from "./scheduled-import-tasks.ts";

const CREATION_CHANNELS = [
  [V2TestIpcChannel.ROAM_CREATE_SCHEDULE, "handleCreateRoamSchedule"],
  [V2TestIpcChannel.IMESSAGE_CREATE_SCHEDULE, "handleCreateIMessageSchedule"],
  [V2TestIpcChannel.FILESYSTEM_CREATE_SCHEDULE, "handleCreateFilesystemSchedule"],
  [V2TestIpcChannel.APPLE_NOTES_CREATE_SCHEDULE, "handleCreateAppleNotesSchedule"],
  [V2TestIpcChannel.LOCAL_AI_CREATE_SCHEDULE, "handleCreateLocalAiSchedule"],
  [V2TestIpcChannel.READWISE_CREATE_SCHEDULE, "handleCreateReadwiseSchedule"],
] as const;

/** What the import subsystem knows of sources on this machine, and of those that are imported again and again. */
export abstract class ImportSourcesSubsystem extends SubSystemBaseClass<typeof importChannelConfig> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.sources");
  readonly #tasks = new ScheduledImportTasks(this.#logger);
  #discovery: SourceDiscovery | undefined;

  /** The imports that wait or run. */
  protected abstract listActiveImports(): Iterable<ActiveImport>;

  override async initialize(): Promise<void> {
    await super.initialize();
    this.#answerRequests();
  }

  override async shutdown(): Promise<void> {
    this.#tasks.shutdown();
    await super.shutdown();
  }

  get roamDiscoveryService(): RoamDiscoveryService {
    return this.#sources.roam;
  }

  get chromiumBookmarkDiscoveryService(): ChromiumBookmarkDiscoveryService {
    return this.#sources.bookmarks;
  }

  handleRoamDiscoverGraphs(): Promise<RoamGraphDiscoveryResponse> {
    return discoverRoamGraphsForWindow(this.roamDiscoveryService);
  }

  async handleRoamGetBackupDirectory(): Promise<{ readonly backupDirectory: string }> {
    return { backupDirectory: await this.roamDiscoveryService.getRoamBackupDirectory() };
  }

  listImportedRoamGraphDatastores(vaultId?: string): Promise<ImportedRoamGraph[]> {
    return this.#sources.listImportedRoamGraphDatastores(vaultId);
  }

  handleRoamListImportedGraphs(request?: unknown): Promise<ImportedRoamGraphsResponse> {
    return this.#sources.answerImportedRoamGraphs(request);
  }

  handleChromiumBookmarksDiscoverProfiles(): Promise<ChromiumBookmarkDiscoveryResponse> {
    return this.chromiumBookmarkDiscoveryService.discoverProfiles();
  }

  listImportedChromiumBookmarkProfileDatastores(
    vaultId?: string,
  ): Promise<ImportedChromiumBookmarkProfile[]> {
    return this.#sources.listImportedChromiumBookmarkProfileDatastores(vaultId);
  }

  handleChromiumBookmarksListImportedProfiles(
    request?: unknown,
  ): Promise<ImportedChromiumBookmarkProfilesResponse> {
    return this.#sources.answerImportedBookmarkProfiles(request);
  }

  getRoamLocalAssetsBasePath(): string | null {
    return getRoamLocalAssetsBasePath();
  }

  /** Each of these creates its schedule in the active vault unless another one is named. */
  handleCreateRoamSchedule(request: unknown, vaultId?: string): Promise<ScheduleCreation> {
    return this.#createSchedule("handleCreateRoamSchedule", request, vaultId);
  }

  handleCreateIMessageSchedule(request: unknown, vaultId?: string): Promise<ScheduleCreation> {
    return this.#createSchedule("handleCreateIMessageSchedule", request, vaultId);
  }

  handleCreateFilesystemSchedule(request: unknown, vaultId?: string): Promise<ScheduleCreation> {
    return this.#createSchedule("handleCreateFilesystemSchedule", request, vaultId);
  }

  handleCreateAppleNotesSchedule(request: unknown, vaultId?: string): Promise<ScheduleCreation> {
    return this.#createSchedule("handleCreateAppleNotesSchedule", request, vaultId);
  }

  handleCreateLocalAiSchedule(request: unknown, vaultId?: string): Promise<ScheduleCreation> {
    return this.#createSchedule("handleCreateLocalAiSchedule", request, vaultId);
  }

  handleCreateReadwiseSchedule(request: unknown, vaultId?: string): Promise<ScheduleCreation> {
    return this.#createSchedule("handleCreateReadwiseSchedule", request, vaultId);
  }

  /** To be called once the action exists that the tasks invoke. */
  reregisterScheduledTaskHandlers(): Promise<void> {
    return this.#tasks.reregisterScheduledTaskHandlers();
  }

  get #sources(): SourceDiscovery {
    this.#discovery ??= new SourceDiscovery({
      files: globalThis.INTERFACE_API.INTERFACE_FILE_SYSTEM,
      logger: this.#logger,
      listImports: () => this.listActiveImports(),
    });
    return this.#discovery;
  }

  async #createSchedule(
    handler: ScheduleHandlerName,
    request: unknown,
    vaultId: string | undefined,
  ): Promise<ScheduleCreation> {
    const { createImportSchedule } = await import("./import-schedules.ts");
    return createImportSchedule(handler, request, {
      vaultId,
      discovery: this.#sources,
      logger: this.#logger,
    });
  }

  #answerRequests(): void {
    this.onIpcEvent(V2TestIpcChannel.ROAM_DISCOVER_GRAPHS, () => this.handleRoamDiscoverGraphs());
    this.onIpcEvent(V2TestIpcChannel.ROAM_GET_BACKUP_DIRECTORY, () => this.handleRoamGetBackupDirectory());
    this.onIpcEvent(V2TestIpcChannel.ROAM_LIST_IMPORTED_GRAPHS, (request) =>
      this.handleRoamListImportedGraphs(request),
    );
    this.onIpcEvent(V2TestIpcChannel.CHROMIUM_BOOKMARKS_DISCOVER_PROFILES, () =>
      this.handleChromiumBookmarksDiscoverProfiles(),
    );
    this.onIpcEvent(V2TestIpcChannel.CHROMIUM_BOOKMARKS_LIST_IMPORTED_PROFILES, (request) =>
      this.handleChromiumBookmarksListImportedProfiles(request),
    );
    for (const [channel, handler] of CREATION_CHANNELS) {
      this.onIpcEvent(channel, (request) => this[handler](request));
    }
  }
}
