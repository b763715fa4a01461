import { existsSync } from "node:fs";
import { join } from "node:path";
import { ImportV2EventType } from "../../../../shared/channels/import.ts";
import { VaultEventType, VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import type { ServiceToken } from "../../core/container/service-token.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { VaultConnectionManager } from "../../database/connection/vault-connection-manager.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { followWaiting } from "../../database/people-waiting.ts";
import { isVaultFolder, requireVaultFolder } from "../../filesystem/guards/require-vault-folder.ts";
import { isValidVaultId } from "../../filesystem/paths/path-parser.ts";
import { findPresentFolder } from "../../filesystem/vaults/find-present-folder.ts";
import { readFormerFolder } from "../../filesystem/vaults/folder-traces.ts";
import type { VaultInfo, VaultService, VaultSummary } from "../../filesystem/vaults/vault-service.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { ActiveVault } from "./active-vault.ts";
import { closeToOthers } from "./close-to-others.ts";
import { VaultDashboard } from "./dashboard/vault-dashboard.ts";
import { deleteVaultProcedure } from "./deletion/delete-vault-procedure.ts";
import { DeletionNotes } from "./deletion/deletion-notes.ts";
import { describeLeftInbox } from "./deletion/describe-left-inbox.ts";
import { endInterruptedDeletions } from "./deletion/end-interrupted-deletions.ts";
import { LeftFiles } from "./deletion/left-files.ts";
import { VaultActivities } from "./deletion/vault-activities.ts";
import { VaultManifests } from "./manifest/vault-manifests.ts";
import { refuseApplicationFolders } from "./refuse-application-folders.ts";
import { LOCATION_TAKEN, refuseForeignLocation } from "./refuse-foreign-location.ts";
import { needsRebuild } from "./rehydration/needs-rebuild.ts";
import { closeVaultDatabase, removeVaultVectors } from "./rehydration/release-vault-database.ts";
import { VaultRebuilds } from "./rehydration/vault-rebuilds.ts";
import { requireUsableFolder } from "./require-usable-folder.ts";
import { scanOrphanedVaults } from "./scan/scan-orphaned-vaults.ts";
import { scanVaultData } from "./scan/scan-vault-data.ts";
import { validateUserPathStrict } from "./validate-user-path.ts";
import {
  buildVaultIdentityActions,
  buildVaultManagementActions,
  type VaultHandlers,
} from "./vault-actions.ts";
import {
  type ClaimVaultRequest,
  type CreateVaultRequest,
  type DeleteVaultRequest,
  DeleteVaultRequestSchema,
  type SetActiveVaultRequest,
  type UpdateVaultPathRequest,
  type VaultActivation,
  type VaultChange,
  type VaultDeletion,
  vaultChannelConfig,
} from "./vault-channel-config.ts";
import { VaultDatabases } from "./vault-databases.ts";

const STUCK_FILES_NOTICE_MS = 20_000;

type ServiceName = keyof typeof ServiceTokens;
type Service<Name extends ServiceName> = (typeof ServiceTokens)[Name]["service"];

/** Keeps the user's vaults: which there are, which one is active and where their data lies. */
export class VaultSubsystem extends SubSystemBaseClass<typeof vaultChannelConfig> implements VaultHandlers {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.vault");
  readonly #vaultService: VaultService;
  readonly #vaultsBasePath: string;
  readonly #vaultsDataPath: string;
  readonly #deletionsInFlight = new Set<string>();
  readonly #deletionNotes: DeletionNotes;
  readonly #leftFiles: LeftFiles;
  readonly #activities: VaultActivities;
  readonly #databases: VaultDatabases;
  readonly #activeVault: ActiveVault;
  readonly #dashboard: VaultDashboard;
  readonly #manifests: VaultManifests;
  readonly #rebuilds: VaultRebuilds;
  #stopFollowingWaiting: (() => void) | undefined;

  constructor(eventBus: CentralEventBus, vaultService: VaultService, appDataPath: string) {
    super(eventBus, { subsystemName: "vault-subsystem", channelConfig: vaultChannelConfig });
    this.#vaultService = vaultService;
    this.#vaultsBasePath = join(appDataPath, "config", "vaults");
    this.#vaultsDataPath = join(appDataPath, "vaults-data");
    this.#deletionNotes = new DeletionNotes(appDataPath);
    this.#activities = new VaultActivities(
      () => this.#resolve("DatabaseInfra")?.connectionManager,
      join(appDataPath, "config", "logs"),
    );
    this.#leftFiles = new LeftFiles(vaultService, this.#logger);
    this.#databases = new VaultDatabases({
      vaults: vaultService,
      logger: this.#logger,
      isImportingInto: (vaultId) => this.#isImportingInto(vaultId),
    });
    this.#activeVault = new ActiveVault({
      vaults: vaultService,
      databases: this.#databases,
      logger: this.#logger,
      publishVaultActivated: (vault) => {
        void closeToOthers(vault.dataPath);
        this.publish(VaultEventType.VAULT_SELECTED, { vault, timestamp: Date.now() });
      },
      isBeingDeleted: (vaultId) => this.#deletionsInFlight.has(vaultId),
    });
    this.#dashboard = new VaultDashboard(async (vaultId) => {
      const vault = await this.#findUsableVault(vaultId);
      return vault && this.#databases.getVaultConnection(vaultId);
    }, this.#logger);
    this.#manifests = new VaultManifests(vaultService, this.#logger, (vaultId) =>
      this.#databases.getVaultConnection(vaultId),
    );
    this.#rebuilds = new VaultRebuilds({
      places: {
        ...this.#places,
        closeOldDatabase: (vaultId) => this.#closeDatabase(vaultId),
        findInbox: (vaultId, dataPath) => this.#findInbox(vaultId, dataPath),
        forgetOldRows: (vaultId) => this.#removeVectors(vaultId),
      },
      logger: this.#logger,
      findObstacle: (vaultId, userId) => this.#findObstacleToRebuild(vaultId, userId),
      publish: (event, payload) => this.publish(event, payload),
      reopen: (vaultId) => this.#reopenRebuiltVault(vaultId),
      renewInbox: async (vaultId) => this.#resolve("InboxSubsystem")?.getManager()?.renew(vaultId),
    });
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    await this.#endInterruptedDeletions();
    await this.#rebuilds.removeUnfinished();
    this.#setupIpcHandlers();
    this.offerActions([
      ...buildVaultManagementActions(this),
      ...buildVaultIdentityActions({ vaultService: this.#vaultService }),
    ] as ActionDefinition[]);
    for (const event of [
      ImportV2EventType.OPERATION_COMPLETED,
      ImportV2EventType.UPDATE_OPERATION_COMPLETED,
    ]) {
      this.subscribe<{ vaultId: string }>(event, ({ vaultId }) => this.#manifests.refresh(vaultId));
    }
    this.#stopFollowingWaiting = followWaiting((waitsFor) =>
      this.publish(VaultEventType.CHANGES_WAIT, { waitsFor }),
    );
    // The start does not wait for it.
    void this.#settleActiveVault().then(() => this.#runVaultManifestBackfill());
  }

  override async shutdown(): Promise<void> {
    this.#stopFollowingWaiting?.();
    await this.#activities.close();
    await this.#rebuilds.shutdown();
    await super.shutdown();
  }

  getVaultService(): VaultService {
    return this.#vaultService;
  }

  /** Reads no database: null until a vault was activated since the start. */
  getActiveVaultId(): string | null {
    return this.#activeVault.id;
  }

  /** The active vault's id. Activates the user's vault if none is active yet. */
  async resolveActiveVaultId(): Promise<string | null> {
    if (this.#activeVault.id !== null) return this.#activeVault.id;
    try {
      const userId = await this.#getActiveUserId();
      return userId ? await this.#activeVault.resolve(userId) : null;
    } catch (error) {
      this.#logger.error("Failed to resolve active vault from database", { error });
      return null;
    }
  }

  /** For those who change the vault's packages of imported data otherwise than by an import. */
  refreshVaultManifest(vaultId: string): Promise<void> {
    return this.#manifests.refresh(vaultId);
  }

  /** From the user's wish on until the vault is gone, or stays after all. */
  isBeingDeleted(vaultId: string): boolean {
    return this.#deletionsInFlight.has(vaultId);
  }

  /** What is written to its database meanwhile would be lost. */
  isBeingRebuilt(vaultId: string): boolean {
    return this.#rebuilds.isRunning(vaultId);
  }

  /** For work that can wait. Ends at once unless the vault is being rebuilt. */
  whenRebuilt(vaultId: string): Promise<void> {
    return this.#rebuilds.whenEnded(vaultId);
  }

  /** The ids of those that are being rebuilt. */
  listRebuiltVaults(): readonly string[] {
    return this.#rebuilds.runningVaultIds;
  }

  async hasVault(vaultId: string): Promise<boolean> {
    return (await this.#vaultService.getVault(vaultId)) !== null;
  }

  /** Calls `forget` for each vault that was deleted with its records since it last got through. */
  async forgetDeletedVaults(forget: (vaultId: string) => Promise<void>): Promise<void> {
    for (const note of await this.#deletionNotes.readAll()) {
      const { vaultId, isDatabaseGoing, isGone } = note;
      if (!isDatabaseGoing && !isGone) continue;
      // One that has come back from a copy keeps its conversations and its history.
      if (!(await this.hasVault(vaultId))) {
        await forget(vaultId);
        await this.#activities.erase(note);
      }
      if (isGone) await this.#deletionNotes.remove(vaultId);
    }
  }

  async handleCreateVault({ userId, name, dataPath }: CreateVaultRequest): Promise<VaultChange> {
    let folder: string | undefined;
    try {
      await this.#refuseOtherUser(userId);
      folder = dataPath ? await this.#validateLocation(dataPath) : undefined;
    } catch (error) {
      return { success: false, error: messageOf(error) || "Invalid path" };
    }
    try {
      const vault = await this.#vaultService.createVault(userId, name, folder);
      const { id } = vault;
      await this.#manifests.begin(vault, vault.path).catch(async (error: unknown) => {
        await this.#vaultService.deleteVault(id);
        throw error;
      });
      await this.#activeVault.admit(id, userId);
      void this.#manifests.refresh(id);
      this.publish(VaultEventType.VAULT_CREATED, { vaultId: id, timestamp: Date.now() });
      return { success: true, vault: await this.#vaultService.getVaultInfo(id) };
    } catch (error) {
      const message = messageOf(error);
      const isTaken = message.includes("UNIQUE constraint");
      return { success: false, error: isTaken ? LOCATION_TAKEN : `Could not create vault: ${message}` };
    }
  }

  async handleSetActiveVault({ vaultId }: SetActiveVaultRequest): Promise<VaultActivation> {
    const vault = await this.#findUsableVault(vaultId);
    if (vault) return this.#activeVault.activate(vault);
    return { success: false, error: "not-found", details: { message: `Vault not found: ${vaultId}` } };
  }

  /** Moves no file: the user has done so, or begins anew in another place. */
  async handleUpdateVaultDataPath({ vaultId, newPath }: UpdateVaultPathRequest): Promise<VaultChange> {
    try {
      const vault = await this.#getOwnVault(vaultId);
      const { dataPath, databasePath } = vault;
      this.#refuseDuringImport(vaultId);
      const path = await this.#validateLocation(newPath, { id: vaultId, dataPath });
      await requireUsableFolder(path);
      // First: a lost database would be replaced by one that doesn't know the folders of the real place.
      if (path === dataPath) await requireVaultFolder({ id: vaultId, path, databasePath });
      await this.#databases.keepFoldersOf(vaultId, path);
      // One may have begun meanwhile. Those that begin later find the new folder.
      this.#refuseDuringImport(vaultId);
      // The register refuses the folder of another vault, which keeps its manifest.
      if (!(await this.#vaultService.db.getVaultPaths()).includes(path)) {
        await this.#manifests.begin(vault, path);
      }
      await this.#vaultService.updateVaultDataPath(vaultId, path);
      void this.#manifests.refresh(vaultId);
      this.publish(VaultEventType.VAULT_MOVED, { vaultId, timestamp: Date.now() });
      return { success: true, vault: await this.#vaultService.getVaultInfo(vaultId) };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  async handleDeleteVault({ vaultId, deleteFiles }: DeleteVaultRequest): Promise<VaultDeletion> {
    const refuse = (error: string) => ({ success: false, error, newActiveVaultId: this.#activeVault.id });
    if (this.#deletionsInFlight.has(vaultId)) return refuse("Deletion already in progress");
    this.#deletionsInFlight.add(vaultId);
    try {
      if (await this.#belongsToOther(vaultId)) return refuse(`Vault not found: ${vaultId}`);
      await this.#rebuilds.stop(vaultId);
      await Promise.all([this.#activeVault.whenSettled(), this.#manifests.whenSettled()]);
      return await this.#deleteVault(vaultId, deleteFiles);
    } finally {
      this.#deletionsInFlight.delete(vaultId);
      await this.#settleActiveVault();
    }
  }

  async #deleteVault(vaultId: string, deleteFiles: boolean): Promise<VaultDeletion> {
    const vault = await this.#vaultService.getVault(vaultId);
    const inboxes = vault && deleteFiles ? await this.#findInboxes(vault) : [];
    const result = await deleteVaultProcedure(this.#vaultService, vaultId, deleteFiles, {
      databaseApi: createSystemDatabaseAPI(),
      dataGridConnectionManager: VaultConnectionManager.getInstance(),
      vectorInfra: this.#resolve("VectorInfrastructure"),
      workerPool: this.#resolve("WorkerPoolSubsystem"),
      schedulerCleanup: this.#resolve("SchedulerSubsystem"),
      cancelImports: async () => {
        await this.#resolve("ImportV2Subsystem")?.cancelImportsInto(vaultId);
        // One that had just ended is described there.
        await this.#manifests.whenSettled();
        await this.#resolve("AugmentationSubsystem")?.leaveVault(vaultId);
      },
      onFilesStuck: (dataPath) =>
        new ToastPublisher(this.eventBus, "vault-subsystem").warning(
          `Some files of “${vault?.name}” in ${dataPath} couldn’t be deleted. Kestrune tries again at its next start.`,
          { duration: STUCK_FILES_NOTICE_MS },
        ),
    });
    // There can be many, so nobody waits for them.
    void this.#forgetActivities(vaultId);
    const { success, error, warnings, databaseDeleted, metadataDeleted, filesLeft } = result;
    if (this.#activeVault.id === vaultId) {
      const isDamaged = databaseDeleted || metadataDeleted || !(await this.hasVault(vaultId));
      if (isDamaged) await this.#activeVault.replace(await this.#getActiveUserId());
    }
    const newActiveVaultId = this.#activeVault.id;
    const inboxLeft = success ? await describeLeftInbox(inboxes) : undefined;
    if (success) {
      this.publish(VaultEventType.VAULT_DELETED, {
        vaultId,
        newActiveVaultId,
        timestamp: Date.now(),
        areRecordsDeleted: deleteFiles,
      });
    }
    return {
      success,
      error,
      ...(warnings.length > 0 && { warnings: [...warnings] }),
      ...(filesLeft && { filesLeft }),
      ...(inboxLeft && { inboxLeft }),
      newActiveVaultId,
    };
  }

  /** Only if its records are gone. What is left, or told a moment later, goes at the next start. */
  async #forgetActivities(vaultId: string): Promise<void> {
    try {
      const note = await this.#deletionNotes.read(vaultId);
      if (note?.isGone) await this.#activities.erase(note);
    } catch (error) {
      this.#logger.warn("Something is left of the history of a deleted vault", { vaultId, error });
    }
  }

  #setupIpcHandlers(): void {
    const dashboard = this.#dashboard;
    this.onIpcEvent(VaultIpcChannel.GET_USER_VAULTS, ({ userId }) => this.#listVaults(userId));
    this.onIpcEvent(VaultIpcChannel.GET_VAULT_INFO, ({ vaultId }) => this.#describeVault(vaultId));
    this.onIpcEvent(VaultIpcChannel.GET_ACTIVE_VAULT, () => this.#getActiveVault());
    this.onIpcEvent(VaultIpcChannel.SET_ACTIVE_VAULT, (request) => this.handleSetActiveVault(request));
    this.onIpcEvent(VaultIpcChannel.RENAME_VAULT, ({ vaultId, newName }) =>
      this.#renameVault(vaultId, newName.trim()),
    );
    this.onIpcEvent(VaultIpcChannel.SCAN_ORPHANED, async ({ userId }) => {
      await this.#refuseOtherUser(userId);
      return { orphanedVaults: await scanOrphanedVaults(this.#places, userId) };
    });
    this.onIpcEvent(VaultIpcChannel.CLAIM_ORPHANED, (request) => this.#claimOrphanedVault(request));
    this.onIpcEvent(VaultIpcChannel.CREATE_VAULT, (request) => this.handleCreateVault(request));
    this.onIpcEvent(VaultIpcChannel.UPDATE_VAULT_PATH, (request) => this.handleUpdateVaultDataPath(request));
    this.onIpcEvent(VaultIpcChannel.DASHBOARD_STATS, ({ vaultId }) => dashboard.getDashboardStats(vaultId));
    this.onIpcEvent(VaultIpcChannel.DATASOURCE_BREAKDOWN, ({ vaultId }) =>
      dashboard.getDatasourceBreakdown(vaultId),
    );
    this.onIpcEvent(VaultIpcChannel.DATASTORE_BREAKDOWN, ({ vaultId }) =>
      dashboard.getDatastoreBreakdown(vaultId),
    );
    this.onIpcEvent(VaultIpcChannel.ACTIVITY_TREND, ({ vaultId, days }) =>
      dashboard.getActivityTrend(vaultId, days),
    );
    this.onIpcEvent(VaultIpcChannel.ACTIVITY_FEED, async ({ vaultId, filters, pagination }) => {
      this.#logger.debug("Activity feed handler invoked", { vaultId, filters, pagination });
      const feed = await dashboard.getActivityFeed(vaultId, { filters, pagination });
      const { events, totalCount, hasMore } = feed;
      this.#logger.debug("Activity feed handler completed", { events: events.length, totalCount, hasMore });
      return feed;
    });
    this.onIpcEvent(VaultIpcChannel.DELETE_VAULT, (request) =>
      this.handleDeleteVault(DeleteVaultRequestSchema.parse(request)),
    );
    this.onIpcEvent(VaultIpcChannel.SCAN_ORPHANED_DATA, async ({ userId }) => {
      await this.#refuseOtherUser(userId);
      return { orphanedVaultData: await this.#listRebuildable(userId) };
    });
    this.onIpcEvent(VaultIpcChannel.REHYDRATE_START, (request) => this.#rebuilds.start(request));
    this.onIpcEvent(VaultIpcChannel.REHYDRATE_CANCEL, ({ vaultId }) => this.#rebuilds.cancel(vaultId));
    this.onIpcEvent(VaultIpcChannel.REHYDRATE_ACTIVATE, ({ vaultId, userId }) =>
      this.#activateRebuiltVault(vaultId, userId),
    );
  }

  /** Of a vault that is being deleted, the files go last. */
  async #listRebuildable(userId: string) {
    const going = new Set((await this.#leftFiles.list()).map(({ vaultId }) => vaultId));
    return (await scanVaultData(this.#places, userId)).filter(({ vaultId }) => !going.has(vaultId));
  }

  async #listVaults(userId: string) {
    await this.#refuseOtherUser(userId);
    const records = await this.#vaultService.getUserVaults(userId);
    const vaults = await Promise.all(records.map(({ id }) => this.#vaultService.getVaultInfo(id)));
    await this.#activeVault.load(userId);
    return { vaults };
  }

  async #describeVault(vaultId: string) {
    const vault = await this.#findUsableVault(vaultId);
    if (!vault) return { vault: null, stats: {} };
    const { dataPath: path, databasePath } = vault;
    const isFolderThere = await isVaultFolder({ id: vault.id, path, databasePath }).catch(() => false);
    return { vault, stats: {}, isFolderThere };
  }

  async #getActiveVault() {
    try {
      const userId = await this.#getActiveUserId();
      if (userId) await this.#activeVault.load(userId);
    } catch (error) {
      this.#logger.error("Failed to load active vault from database", { error });
    }
    const { id } = this.#activeVault;
    return { vault: id === null ? null : await this.#vaultService.getVaultInfo(id).catch(() => null) };
  }

  async #renameVault(vaultId: string, newName: string): Promise<VaultChange> {
    try {
      const { name: oldName } = await this.#getOwnVault(vaultId);
      await this.#vaultService.updateVaultName(vaultId, newName);
      const vault = await this.#vaultService.getVaultInfo(vaultId);
      this.publish(VaultEventType.VAULT_RENAMED, { vaultId, oldName, newName, timestamp: Date.now() });
      void this.#manifests.refresh(vaultId);
      return { success: true, vault };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  /** The vault stays inactive. */
  async #claimOrphanedVault({ vaultId, name, userId, dataPath }: ClaimVaultRequest): Promise<VaultChange> {
    try {
      await this.#refuseOtherUser(userId);
      if (!isValidVaultId(vaultId)) throw new Error(`Invalid vault ID format: ${vaultId}`);
      if (!existsSync(this.#vaultService.getVaultDatabasePath(vaultId))) {
        throw new Error(`Vault database not found: ${vaultId}`);
      }
      const path = await this.#findFormerFolder(vaultId, dataPath);
      await this.#vaultService.returnVault({ id: vaultId, name, path }, userId);
      await this.#databases.unlessDamaged(vaultId, () => this.#activeVault.admit(vaultId, userId));
      return { success: true, vault: await this.#vaultService.getVaultInfo(vaultId) };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  async #findFormerFolder(vaultId: string, rememberedPath = ""): Promise<string> {
    const vaults = this.#vaultService;
    const ownPath = vaults.getDefaultDataPath(vaultId);
    const notedPath = readFormerFolder(vaults.getVaultDatabasePath(vaultId));
    // Where a vault left the list under an earlier version, only the window remembers its folder.
    const path = notedPath ?? findPresentFolder(vaults.config.appDataPath, vaultId, rememberedPath);
    if (!path || path === ownPath) return ownPath;
    if (notedPath === undefined) await validateUserPathStrict(path);
    // Another vault may have been made there since.
    const isTaken = (await vaults.db.getVaultPaths()).includes(path);
    if (isTaken) throw new Error(`Another vault uses its folder now: ${path}`);
    await this.#refuseTakenLocation(path, { id: vaultId, dataPath: path });
    return path;
  }

  /** What goes on by itself in the open vault could not begin before, or has given up. */
  async #reopenRebuiltVault(vaultId: string): Promise<void> {
    if (this.#activeVault.id !== vaultId) return;
    try {
      const { success, details } = await this.handleSetActiveVault({ vaultId });
      if (!success) throw new Error(details?.message);
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("A rebuilt vault could not be opened again", details);
    }
  }

  async #activateRebuiltVault(vaultId: string, userId: string) {
    try {
      await this.#refuseOtherUser(userId);
      await this.#getOwnVault(vaultId);
      await this.#activeVault.activateRebuilt(vaultId, userId);
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  async #findObstacleToRebuild(vaultId: string, userId: string): Promise<string | undefined> {
    await this.#refuseOtherUser(userId);
    if (this.#deletionsInFlight.has(vaultId) || (await this.#belongsToOther(vaultId))) {
      return `Vault not found: ${vaultId}`;
    }
    const dataFolder =
      (await this.#vaultService.getVault(vaultId))?.path ?? join(this.#vaultsDataPath, vaultId);
    const databasePath = this.#vaultService.getVaultDatabasePath(vaultId);
    if (!(await needsRebuild({ dataFolder, databasePath }))) {
      return "The vault has all its records. It needs no rebuild.";
    }
    // One may have begun meanwhile: with a large vault, that takes a while.
    this.#refuseDuringImport(vaultId);
    return undefined;
  }

  async #findInbox(vaultId: string, dataPath: string): Promise<string> {
    const { locateInbox } = await import("../inbox/inbox-runtime.ts");
    const config = this.#resolve("InboxSubsystem")?.getManager()?.getConfig(vaultId).config ?? null;
    return locateInbox({ path: dataPath }, config);
  }

  /** A vault that has moved may have left files in its first one. */
  async #findInboxes({ id, path }: VaultSummary): Promise<string[]> {
    const folders = [path, this.#vaultService.getDefaultDataPath(id)];
    return Promise.all(folders.map((folder) => this.#findInbox(id, folder)));
  }

  async #closeDatabase(vaultId: string): Promise<void> {
    await this.#manifests.whenSettled();
    await closeVaultDatabase(this.#vaultService.getVaultDatabasePath(vaultId), vaultId);
  }

  /** A new database numbers its rows otherwise, so what was derived from the old ones is derived anew. */
  #removeVectors(vaultId: string): Promise<void> {
    const services = {
      vectorInfra: this.#resolve("VectorInfrastructure"),
      workerPool: this.#resolve("WorkerPoolSubsystem"),
    };
    return removeVaultVectors(vaultId, services, this.#logger);
  }

  get #places() {
    return {
      vaultsBasePath: this.#vaultsBasePath,
      vaultsDataPath: this.#vaultsDataPath,
      vaultService: this.#vaultService,
    };
  }

  async #getActiveUserId(): Promise<string | undefined> {
    return (await this.#resolve("UserService")?.getActiveUser())?.id;
  }

  async #refuseOtherUser(userId: string): Promise<void> {
    const activeUserId = await this.#getActiveUserId();
    if (activeUserId && activeUserId !== userId)
      throw new Error("Only the active user's vaults are available");
  }

  // A register that can't be read fails the request: it must not pass for a vault without an owner.
  async #belongsToOther(vaultId: string): Promise<boolean> {
    if (!(await this.#vaultService.getVault(vaultId))) return false;
    const { ownerId } = await this.#vaultService.getVaultInfo(vaultId);
    const activeUserId = await this.#getActiveUserId();
    return Boolean(ownerId && activeUserId && ownerId !== activeUserId);
  }

  /** Fails in the same words for a missing vault and for another user's. */
  async #getOwnVault(vaultId: string): Promise<VaultInfo> {
    const isOpen = !this.#deletionsInFlight.has(vaultId) && !(await this.#belongsToOther(vaultId));
    if (!isOpen) throw new Error(`Vault not found: ${vaultId}`);
    return this.#vaultService.getVaultInfo(vaultId);
  }

  #findUsableVault(vaultId: string): Promise<VaultInfo | undefined> {
    return this.#getOwnVault(vaultId).catch(() => undefined);
  }

  // Part of what it brings would end up in the old folder.
  #refuseDuringImport(vaultId: string): void {
    if (!this.#isImportingInto(vaultId)) return;
    throw new Error(
      "An import into this vault is still running. Wait until it has ended, or cancel it, and try again.",
    );
  }

  #isImportingInto(vaultId: string): boolean {
    return this.#resolve("ImportV2Subsystem")?.isImportingInto(vaultId) ?? false;
  }

  async #validateLocation(rawPath: string, vault?: Pick<VaultInfo, "id" | "dataPath">): Promise<string> {
    const path = await validateUserPathStrict(rawPath);
    await this.#refuseTakenLocation(path, vault);
    return path;
  }

  async #refuseTakenLocation(path: string, vault?: Pick<VaultInfo, "id" | "dataPath">): Promise<void> {
    await refuseApplicationFolders(path, {
      userData: this.#vaultService.config.appDataPath,
      program: getPlatformShell().application.getAppPath(),
      ...(vault && { ofVault: join(this.#vaultsDataPath, vault.id) }),
    });
    // The register refuses the same path itself.
    const dataPaths = (await this.#vaultService.db.getVaultPaths()).filter(
      (other) => other !== vault?.dataPath && other !== path,
    );
    const foldersBeingCleared = (await this.#leftFiles.list()).flatMap(({ folder }) => folder ?? []);
    await refuseForeignLocation(path, [...dataPaths, ...foldersBeingCleared]);
  }

  #resolve<Name extends ServiceName>(name: Name): Service<Name> | undefined {
    const container = DIContainer.getInstance();
    const token = ServiceTokens[name] as ServiceToken<Service<Name>>;
    try {
      return container.hasBinding(token) ? container.resolve(token) : undefined;
    } catch (error) {
      this.#logger.warn(`[VaultSubSystem] Could not resolve ${name} from DI`, { error: messageOf(error) });
      return undefined;
    }
  }

  async #endInterruptedDeletions(): Promise<void> {
    const scheduler = this.#resolve("SchedulerSubsystem");
    if (scheduler) {
      await endInterruptedDeletions({
        vaults: this.#vaultService,
        leftFiles: this.#leftFiles,
        scheduler,
        logger: this.#logger,
      });
    }
  }

  async #runVaultManifestBackfill(): Promise<void> {
    const userId = await this.#getActiveUserId().catch(() => undefined);
    if (userId) {
      await this.#manifests.backfill(userId);
    } else {
      this.#logger.info("[VaultSubSystem] Vault manifest backfill skipped — no active user", {
        event: "vault-manifest-backfill-skipped-no-user",
      });
    }
  }

  async #settleActiveVault(): Promise<void> {
    try {
      const userId = await this.#getActiveUserId();
      if (userId) await this.#activeVault.settle(userId);
    } catch (error) {
      this.#logger.error("[VaultSubSystem] Could not settle which vault is active", { error });
    }
  }
}
