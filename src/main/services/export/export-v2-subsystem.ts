import { randomUUID } from "node:crypto";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ZodType } from "zod";
import { ExportIpcChannel } from "../../../../shared/channels/export.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import { SOURCE_FORMAT } from "../../../../shared/exports/export-format.ts";
import {
  type ChosenFolder,
  type ExportAcknowledgment,
  type ExportOutcome,
  type ExportStartRequest,
  type ExportStatus,
  exportStartRequestSchema,
  measureFilesSchema,
  ofExportSchema,
  type ReconstructionProbe,
} from "../../../../shared/exports/export-requests.ts";
import {
  type CreatedExportSchedule,
  type CreateExportScheduleRequest,
  createExportScheduleSchema,
  ofExportScheduleSchema,
  updateExportScheduleSchema,
} from "../../../../shared/exports/export-schedules.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { openUserVault, type UserVault, type VaultDoors } from "../../database/vault/open-user-vault.ts";
import { refuseClosedVault } from "../../database/vault/upgrade/closed-vaults.ts";
import type { ChannelAnswer, ChannelName, IpcHandler } from "../../interfaces/SubSystem/base/ipc-handler.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { VaultReaders } from "../data-grid/reader/vault-readers.ts";
import type { SchedulerSubsystem } from "../scheduler/scheduler-subsystem.ts";
import { createExportActions, refuseSchedule } from "./actions/create-export-actions.ts";
import type { DatastoreLookups } from "./actions/export-access.ts";
import { exportChannelConfig } from "./export-channel-config.ts";
import { LISTED_FORMATS } from "./export-formats.ts";
import { EXPORT_PERSISTABLE_EVENTS } from "./export-persistable-events.ts";
import { MERGE_UNAVAILABLE } from "./merge-unavailable.ts";
import { prepareOutputFolder } from "./output-folder.ts";
import { clearExportTempDirs } from "./prune-export-temp-dirs.ts";
import { explainGrantRefusal } from "./requests/explain-grant-refusal.ts";
import { OutputPathGrantStore } from "./requests/output-path-grant-store.ts";
import { callerOf, toExportStatus } from "./runs/active-export.ts";
import type { ExportOrder } from "./runs/export-order.ts";
import { ExportRuns } from "./runs/export-runs.ts";
import { createScheduledExportAction } from "./schedules/create-scheduled-export-action.ts";
import { ExportSchedules } from "./schedules/export-schedules.ts";
import { SourceNativeExports } from "./source-native/source-native-exports.ts";

type Channels = typeof exportChannelConfig;

export interface ExportSubsystemParts extends Required<VaultDoors> {
  readonly datastores: DatastoreLookups;
  /** The threads that read vaults. */
  readonly readers: Pick<VaultReaders, "read">;
  readonly scheduler?: SchedulerSubsystem;
  readonly listVaultIds: () => Promise<readonly string[]>;
  /** Until then, vaults of the version before are closed. */
  readonly whenVaultsReady: () => Promise<void>;
  readonly appVersion: string;
}

/** Through which the window, agents and schedules export datastores. */
export class ExportV2Subsystem extends SubSystemBaseClass<Channels> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.export-v2.subsystem");
  readonly #grantRegistry = new OutputPathGrantStore();
  readonly #parts: ExportSubsystemParts;
  readonly #runs: ExportRuns;
  readonly #schedules: ExportSchedules;

  constructor(eventBus: CentralEventBus, parts: ExportSubsystemParts) {
    super(eventBus, { subsystemName: "export-v2", channelConfig: exportChannelConfig });
    this.#parts = parts;
    const { appVersion, scheduler } = parts;
    const logger = this.#logger;
    this.#runs = new ExportRuns({
      logger,
      appVersion,
      publish: (eventType, payload, options) => this.publish(eventType, payload, options),
    });
    this.#schedules = new ExportSchedules({
      findScheduler: () => scheduler,
      logger,
      listVaultIds: () => this.#listVaultIds(),
      openVault: (vaultId) => this.#openVault(vaultId),
    });
  }

  override async initialize({
    tempDir = join(tmpdir(), "kestrune-exports"),
  }: {
    readonly tempDir?: string;
  } = {}): Promise<void> {
    await super.initialize();
    this.#runs.tempDir = tempDir;
    void clearExportTempDirs(tempDir);
    this.#registerIpcHandlers();
    this.#registerActions();
    // Last, since a schedule may be due at once.
    await this.#schedules.reregisterScheduledTaskHandlers();
    void this.#parts.whenVaultsReady().then(() => this.#schedules.settleInVaults());
    this.#registerPersistableEvents();
    this.subscribe(VaultEventType.VAULT_SELECTED, () => this.#grantRegistry.clear());
    this.#logger.info("initialize() completed - subsystem ready", { tempDir });
  }

  override async shutdown(): Promise<void> {
    this.#logger.info("shutdown() called");
    this.#runs.close();
    this.#grantRegistry.clear();
    await super.shutdown();
    this.#logger.info("shutdown() completed");
  }

  /** For the window, which can export only into folders that its user chose. */
  async handleStartExport(request: ExportStartRequest): Promise<ExportAcknowledgment> {
    const actions = findService(ServiceTokens.ActionRegistry);
    if (!actions) return this.handleStartExportInternal({ ...request, caller: { type: "renderer" } });
    try {
      const { user } = await this.#openVault();
      const result = await actions.invoke("export.start", request, user, { surface: "in-app" });
      return result.success ? (result.data as ExportAcknowledgment) : refuse(result.error.message);
    } catch (error) {
      return refuse(`Failed to start export through ActionRegistry: ${messageOf(error)}`);
    }
  }

  /** Answers once the export runs. */
  async handleStartExportInternal(order: ExportOrder): Promise<ExportAcknowledgment> {
    const exportId = randomUUID();
    const { datastoreId, datastoreName, targetFormat, outputPath } = order;
    const { type: callerType } = callerOf(order);
    this.#logger.info("handleStartExport received", { exportId, datastoreName, targetFormat, outputPath });
    const refuseFolder = (reason: string) => {
      const details = { exportId, datastoreName, reason };
      this.#logger.warn("export.start rejected: output path not allowed", details);
      return refuse(reason, exportId);
    };
    try {
      const vault = await this.#openVault(order.vaultId);
      // Exports read its file themselves.
      refuseClosedVault(vault.databasePath);
      const refusal = await prepareOutputFolder(outputPath, callerType);
      if (refusal !== undefined) return refuseFolder(refusal);
      const preflight =
        targetFormat === SOURCE_FORMAT
          ? await this.#sourcesOf(vault.id).runPreflight(order, vault.id, exportId)
          : undefined;
      if (preflight?.proceed === false) {
        const unavailableReason = preflight.ack.unavailable?.reason;
        const details = { exportId, datastoreId, unavailableReason };
        this.#logger.info("export.start short-circuited by source-native preflight", details);
        return preflight.ack;
      }
      // It uses up the permission, which whoever has to try again still needs.
      const check = callerType === "renderer" && this.#verifyGrant(order, vault);
      if (check && !check.ok) return refuseFolder(explainGrantRefusal(check.reason));
      const isIntoInbox = findService(ServiceTokens.InboxSubsystem)?.getManager()?.isInbox(outputPath);
      this.#runs.start(exportId, { ...order, isIntoInbox }, vault, preflight?.source);
      return { accepted: true, exportId, message: "Export operation queued successfully" };
    } catch (error) {
      const failure = hasErrorCode(error, "NO_ACTIVE_VAULT") ? "Export failed" : "Failed to start export";
      return refuse(`${failure}: ${messageOf(error)}`, exportId);
    }
  }

  async handleCancelExport({ exportId }: { readonly exportId: string }): Promise<ExportOutcome> {
    return this.#runs.cancel(exportId)
      ? { success: true, message: "Export cancellation requested" }
      : { success: false, message: `Export not found: ${exportId}` };
  }

  /** Nothing for an export that has ended. */
  handleGetStatus({ exportId }: { readonly exportId: string }): ExportStatus | null {
    const active = this.#runs.activeExports.get(exportId);
    return active ? toExportStatus(active) : null;
  }

  async handleSelectOutputDirectory({
    title = "Select Export Directory",
    defaultPath,
  }: {
    readonly title?: string;
    readonly defaultPath?: string;
  } = {}): Promise<ChosenFolder> {
    const { canceled, filePaths } = await getPlatformShell().dialogs.open({
      title,
      properties: ["openDirectory", "createDirectory"],
      ...(defaultPath && { defaultPath }),
    });
    const [path] = filePaths;
    if (canceled || !path) return { path: null, cancelled: true };
    try {
      const vault = await this.#openVault();
      const { id: outputPathGrantId } = this.#grantRegistry.mint({ path, vaultId: vault.id });
      const source = await findSourceAround(vault, path);
      return { path, cancelled: false, outputPathGrantId, ...(source && { takenInBy: source.name }) };
    } catch (error) {
      this.#logger.warn("output-path grant mint failed; renderer export.start will reject", { error });
      return { path, cancelled: false };
    }
  }

  handleCanReconstruct({ datastoreId }: { readonly datastoreId: string }): Promise<ReconstructionProbe> {
    return this.#sourcesOf().canReconstruct(datastoreId);
  }

  handleStartExportWithMerge(
    request: ExportStartRequest & { readonly mergeConfig?: unknown },
  ): Promise<ExportAcknowledgment> {
    return request.mergeConfig ? Promise.resolve(refuse(MERGE_UNAVAILABLE)) : this.handleStartExport(request);
  }

  handleStartMerge() {
    const mergeId = randomUUID();
    this.#logger.warn("Merge export request rejected because merge is unavailable", { mergeId });
    return { accepted: false as const, mergeId, message: MERGE_UNAVAILABLE };
  }

  async #schedule(
    request: CreateExportScheduleRequest,
    vaultId?: string,
    mayName: (datastoreGuid: string) => Promise<boolean> = async () => true,
  ): Promise<CreatedExportSchedule> {
    try {
      const vault = await this.#openVault(vaultId);
      const source = await findSourceAround(vault, request.exportConfig.outputPath);
      if (source) {
        const what = (await mayName(source.guid)) ? `The source “${source.name}”` : "A source";
        const reason = `${what} takes in whatever lies there, so also each export.`;
        return refuseSchedule(`${reason} Choose a folder outside of it.`);
      }
      return await this.#schedules.create(request, vault.id);
    } catch (error) {
      return refuseSchedule(`Failed to create schedule: ${messageOf(error)}`);
    }
  }

  #verifyGrant(
    { outputPath: path, outputPathGrantId: id }: ExportOrder,
    { id: vaultId }: Pick<UserVault, "id">,
  ) {
    return this.#grantRegistry.verify({ id, path, vaultId });
  }

  async #tellRefusal(order: ExportOrder, reason: string): Promise<void> {
    const vaultId = order.vaultId ?? (await this.#openVault().catch(() => undefined))?.id;
    this.#runs.refuse(order, vaultId ?? "", reason);
  }

  /** Whichever vault is open in the window by then, an export stays with its own. */
  #sourcesOf(vaultId?: string): SourceNativeExports {
    const { datastores, readers } = this.#parts;
    return new SourceNativeExports({ openVault: () => this.#openVault(vaultId), datastores, readers });
  }

  /** Without an id, the one that is open in the window. */
  #openVault(vaultId?: string): Promise<UserVault> {
    return openUserVault(vaultId, this.#parts);
  }

  async #listVaultIds(): Promise<readonly string[]> {
    const open = await this.#openVault().catch(() => undefined);
    const ids = await this.#parts.listVaultIds();
    return open ? [open.id, ...ids.filter((id) => id !== open.id)] : ids;
  }

  #registerIpcHandlers(): void {
    const channels = ExportIpcChannel;
    this.onIpcEvent(channels.GET_FORMATS, () => ({ formats: LISTED_FORMATS }));
    this.#answer(channels.GET_STATUS, ofExportSchema, (request) => this.handleGetStatus(request));
    this.onIpcEvent(channels.SELECT_OUTPUT_DIRECTORY, (request) =>
      this.handleSelectOutputDirectory((request as object | undefined) ?? {}),
    );
    this.#answer(channels.CAN_RECONSTRUCT, exportStartRequestSchema.pick({ datastoreId: true }), (request) =>
      this.handleCanReconstruct(request),
    );
    this.#answer(channels.MEASURE_FILES, measureFilesSchema, async (request) => {
      const { id: vaultId, databasePath } = await this.#openVault();
      return this.#parts.readers.read(databasePath, "filesInPlace", { ...request, vaultId });
    });
    this.#answer(channels.START_EXPORT, exportStartRequestSchema, (request) =>
      this.handleStartExport(request),
    );
    this.#answer(channels.CANCEL_EXPORT, ofExportSchema, (request) => this.handleCancelExport(request));
    this.#answer(channels.START_EXPORT_WITH_MERGE, exportStartRequestSchema.loose(), (request) =>
      this.handleStartExportWithMerge(request),
    );
    this.onIpcEvent(channels.START_MERGE, () => this.handleStartMerge());
    this.onIpcEvent(channels.CANCEL_MERGE, (request) => ({
      success: false,
      message: `Merge not found: ${(request as { mergeId?: unknown } | undefined)?.mergeId}`,
    }));
    this.#answerAboutSchedules();
  }

  #answerAboutSchedules(): void {
    const channels = ExportIpcChannel;
    this.#answer(channels.CREATE_EXPORT_SCHEDULE, createExportScheduleSchema, async (request) => {
      const refusal = await prepareOutputFolder(request.exportConfig.outputPath, "renderer");
      return refusal === undefined ? this.#schedule(request) : refuseSchedule(refusal);
    });
    this.#answer(channels.UPDATE_EXPORT_SCHEDULE, updateExportScheduleSchema, (request) =>
      this.#schedules.update(request),
    );
    this.onIpcEvent(channels.LIST_EXPORT_SCHEDULES, () => this.#schedules.list());
    this.#answer(channels.DELETE_EXPORT_SCHEDULE, ofExportScheduleSchema, (request) =>
      this.#schedules.delete(request),
    );
    this.#answer(channels.TRIGGER_EXPORT_NOW, ofExportScheduleSchema, (request) =>
      this.#schedules.trigger(request),
    );
  }

  /** What is wrong with a request is told by the channel's failure. */
  #answer<Channel extends ChannelName<Channels>, Request>(
    channel: Channel,
    schema: ZodType<Request>,
    handle: IpcHandler<Request, ChannelAnswer<Channels, Channel>>,
  ): void {
    this.onIpcEvent(channel, (request, context) => handle(schema.parse(request), context));
  }

  #registerActions(): void {
    const schedules = this.#schedules;
    const { scheduler } = this.#parts;
    const handleStartExport = (order: ExportOrder) => this.handleStartExportInternal(order);
    const handlers = {
      handleStartExport,
      findExport: (exportId: string) => {
        const { vaultId, input } = this.#runs.activeExports.get(exportId) ?? {};
        return input && { vaultId, datastoreId: input.datastoreId };
      },
      findSchedule: (scheduleId: string) => scheduler?.getTask(scheduleId)?.actionInput,
      handleCancelExport: (request: { readonly exportId: string }) => this.handleCancelExport(request),
      handleCreateExportSchedule: this.#schedule.bind(this),
      handleDeleteExportSchedule: schedules.delete.bind(schedules),
      handleTriggerExportNow: schedules.trigger.bind(schedules),
      runExportNow: schedules.run.bind(schedules),
    };
    this.offerActions([
      ...createExportActions(handlers, this.#parts.datastores, this.eventBus),
      createScheduledExportAction({
        handleStartExport,
        eventBus: this.eventBus,
        logger: this.#logger,
        findVault: schedules.findVault.bind(schedules),
        findEntries: schedules.findEntries.bind(schedules),
        tellRefusal: (order, reason) => this.#tellRefusal(order, reason),
        recordExecution: schedules.recordExecution.bind(schedules),
      }),
    ]);
  }

  #registerPersistableEvents(): void {
    try {
      findService(ServiceTokens.PersistableEventRegistry)?.register(
        EXPORT_PERSISTABLE_EVENTS,
        "export-v2-subsystem",
      );
    } catch (error) {
      this.#logger.warn("[ExportV2Subsystem] Failed to register persistable events", { error });
    }
  }
}

// Most people never export anything.
const findSourceAround = async (vault: Pick<UserVault, "connect">, folder: string) =>
  (await import("./find-source-around.ts")).findSourceAround(vault.connect(), folder);

const refuse = (message: string, exportId: string = randomUUID()): ExportAcknowledgment => ({
  accepted: false,
  exportId,
  message,
});
