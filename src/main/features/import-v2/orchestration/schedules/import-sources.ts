import { V2TestIpcChannel } from "../../../../../../shared/channels/import.ts";
import type {
  ChromiumBookmarkDiscoveryResponse,
  ImportedChromiumBookmarkProfilesResponse,
  ImportedRoamGraphsResponse,
  RoamGraphDiscoveryResponse,
} from "../../../../../../shared/imports/found-sources.ts";
import type {
  ExportCounts,
  Recognition,
  SortedExports,
} from "../../../../../../shared/imports/recognition.ts";
import type {
  ScheduleCreation,
  ScheduleHandlerName,
} from "../../../../../../shared/imports/schedule-requests.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { SubSystemBaseClass } from "../../../../interfaces/SubSystem/base/subsystem-base-class.ts";
import type { ActiveImport } from "../active-import.ts";
import type { SourceDiscovery } from "../discovery/source-discovery.ts";
import type { FilesystemPickerAnswer } from "../filesystem-picker-preflight.ts";
import type { importChannelConfig } from "../import-channel-config.ts";
import { ScheduledImportTasks } from "./scheduled-import-tasks.ts";

type Requests = Pick<SubSystemBaseClass<typeof importChannelConfig>, "onIpcEvent">;

const CREATION_CHANNELS = [
  [V2TestIpcChannel.ROAM_CREATE_SCHEDULE, "handleCreateRoamSchedule"],
  [V2TestIpcChannel.IMESSAGE_CREATE_SCHEDULE, "handleCreateIMessageSchedule"],
  [V2TestIpcChannel.FILESYSTEM_CREATE_SCHEDULE, "handleCreateFilesystemSchedule"],
  [V2TestIpcChannel.APPLE_NOTES_CREATE_SCHEDULE, "handleCreateAppleNotesSchedule"],
  [V2TestIpcChannel.CHROMIUM_BOOKMARKS_CREATE_SCHEDULE, "handleCreateChromiumBookmarksSchedule"],
  [V2TestIpcChannel.LOCAL_AI_CREATE_SCHEDULE, "handleCreateLocalAiSchedule"],
  [V2TestIpcChannel.READWISE_CREATE_SCHEDULE, "handleCreateReadwiseSchedule"],
] as const;

/** Finds what can be imported from this machine, and has sources imported again and again. */
export class ImportSources {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.sources");
  readonly #tasks = new ScheduledImportTasks(this.#logger);
  readonly #listImports: () => Iterable<ActiveImport>;
  #discovery: Promise<SourceDiscovery> | undefined;

  constructor(listImports: () => Iterable<ActiveImport>) {
    this.#listImports = listImports;
  }

  answerRequests(requests: Requests): void {
    requests.onIpcEvent(V2TestIpcChannel.RECOGNISE_EXPORT, (request) => this.handleRecogniseExport(request));
    requests.onIpcEvent(V2TestIpcChannel.SORT_EXPORTS, (request) => this.handleSortExports(request));
    requests.onIpcEvent(V2TestIpcChannel.COUNT_EXPORT, (request) => this.handleCountExport(request));
    requests.onIpcEvent(V2TestIpcChannel.FILESYSTEM_PICKER_PREFLIGHT, (request) =>
      this.handleFilesystemPickerPreflight(request),
    );
    requests.onIpcEvent(V2TestIpcChannel.ROAM_DISCOVER_GRAPHS, () => this.handleRoamDiscoverGraphs());
    requests.onIpcEvent(V2TestIpcChannel.ROAM_GET_BACKUP_DIRECTORY, () =>
      this.handleRoamGetBackupDirectory(),
    );
    requests.onIpcEvent(V2TestIpcChannel.ROAM_LIST_IMPORTED_GRAPHS, (request) =>
      this.handleRoamListImportedGraphs(request),
    );
    requests.onIpcEvent(V2TestIpcChannel.CHROMIUM_BOOKMARKS_DISCOVER_PROFILES, () =>
      this.handleChromiumBookmarksDiscoverProfiles(),
    );
    requests.onIpcEvent(V2TestIpcChannel.CHROMIUM_BOOKMARKS_LIST_IMPORTED_PROFILES, (request) =>
      this.handleChromiumBookmarksListImportedProfiles(request),
    );
    for (const [channel, handler] of CREATION_CHANNELS) {
      requests.onIpcEvent(channel, (request) => this.createSchedule(handler, request));
    }
  }

  /** To be called once the action exists that the tasks invoke. */
  reregisterScheduledTaskHandlers(): Promise<void> {
    return this.#tasks.reregisterScheduledTaskHandlers();
  }

  shutdown(): void {
    this.#tasks.shutdown();
  }

  async handleRecogniseExport(request: unknown): Promise<Recognition> {
    const { recogniseInThread } = await import("../../recognition/recognise-in-thread.ts");
    return recogniseInThread(request);
  }

  async handleSortExports(request: unknown): Promise<SortedExports> {
    const { sortOutInThread } = await import("../../recognition/recognise-in-thread.ts");
    return sortOutInThread(request);
  }

  async handleCountExport(request: unknown): Promise<ExportCounts> {
    const { countInThread } = await import("../../recognition/recognise-in-thread.ts");
    return countInThread(request);
  }

  async handleFilesystemPickerPreflight(request: unknown): Promise<FilesystemPickerAnswer> {
    const [{ FilesystemPickerPreflight }, { preScanInThread: preScan }, { captureVolumeIdentity }] =
      await Promise.all([
        import("../filesystem-picker-preflight.ts"),
        import("../../plugins/filesystem/pre-scan/pre-scan-in-thread.ts"),
        import("../../plugins/filesystem/volume/capture-volume-identity.ts"),
      ]);
    const preflight = new FilesystemPickerPreflight(this.#listImports, { preScan, captureVolumeIdentity });
    return preflight.handleFilesystemPickerPreflight(request);
  }

  async handleRoamDiscoverGraphs(): Promise<RoamGraphDiscoveryResponse> {
    return (await this.loadDiscovery()).discoverRoamGraphs();
  }

  async handleRoamGetBackupDirectory(): Promise<{ readonly backupDirectory: string }> {
    const { roamDiscoveryService } = await this.loadDiscovery();
    return { backupDirectory: await roamDiscoveryService.getRoamBackupDirectory() };
  }

  async handleRoamListImportedGraphs(request?: unknown): Promise<ImportedRoamGraphsResponse> {
    return (await this.loadDiscovery()).answerImportedRoamGraphs(request);
  }

  async handleChromiumBookmarksDiscoverProfiles(): Promise<ChromiumBookmarkDiscoveryResponse> {
    return (await this.loadDiscovery()).chromiumBookmarkDiscoveryService.discoverProfiles();
  }

  async handleChromiumBookmarksListImportedProfiles(
    request?: unknown,
  ): Promise<ImportedChromiumBookmarkProfilesResponse> {
    return (await this.loadDiscovery()).answerImportedBookmarkProfiles(request);
  }

  /** In the active vault unless another one is named. Never fails, but says why a request is refused. */
  async createSchedule(
    handler: ScheduleHandlerName,
    request: unknown,
    vaultId?: string,
  ): Promise<ScheduleCreation> {
    const { createImportSchedule } = await import("./import-schedules.ts");
    const discovery = await this.loadDiscovery();
    return createImportSchedule(handler, request, { vaultId, discovery, logger: this.#logger });
  }

  /** The first window does without it. */
  loadDiscovery(): Promise<SourceDiscovery> {
    this.#discovery ??= import("../discovery/source-discovery.ts").then(
      ({ SourceDiscovery }) =>
        new SourceDiscovery({
          files: globalThis.INTERFACE_API.INTERFACE_FILE_SYSTEM,
          logger: this.#logger,
          listImports: this.#listImports,
        }),
    );
    return this.#discovery;
  }
}
