import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { initializeActorsDatabase } from "../../../database/initialize-actors-database.ts";
import { addUser } from "../../../database/testing/temp-actors-database.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../database/testing/test-contexts.ts";
import { VaultDatabaseSQLite } from "../../../database/vault/vault-database-sqlite.ts";
import { FileAccessInterface } from "../../../filesystem/access/file-access-interface.ts";
import { SystemStorageAdapter } from "../../../filesystem/adapters/system-storage-adapter.ts";
import { QuotaTracker } from "../../../filesystem/quota/quota-tracker.ts";
import { VFS } from "../../../filesystem/registry/vfs.ts";
import { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { FakeRequestHub } from "../../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { ScheduledTaskConfig } from "../../scheduler/scheduled-task-config.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { VaultSubsystem } from "../vault-subsystem.ts";

/** Starts the vaults of a new installation. Anna uses the application; Ben has an account too. */
export async function startVaults() {
  const appDataPath = tempFolder();
  const databaseFolder = join(appDataPath, "config", "database");
  const vaultsBasePath = join(appDataPath, "config", "vaults");
  for (const folder of [databaseFolder, vaultsBasePath]) mkdirSync(folder, { recursive: true });
  const infrastructure = tempInfrastructure({ appDataPath: databaseFolder, vaultsBasePath });
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeActorsDatabase(api);
  addUser(api, "anna", true);
  addUser(api, "ben");

  const eventBus = new CentralEventBus();
  const vaults = new VaultService(new VaultDatabaseSQLite(infrastructure.connectionManager), { appDataPath });
  const vfs = new VFS();
  vfs.registerProvider("system", new SystemStorageAdapter());
  const scheduler = new FakeScheduler();
  bindServices({ DatabaseInfra: infrastructure, ContextInfra: { appContext: api.context } });
  const fai = new FileAccessInterface(vfs, eventBus);
  bindServices({
    FileSystemInfra: { vfs, eventBus, fai, quotaTracker: new QuotaTracker() },
    UserService: { getActiveUser: async () => ({ id: "anna" }) },
    SchedulerSubsystem: scheduler,
  });

  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (type.startsWith("vault:")) events.push([type, data as Record<string, unknown>]);
  });
  onTestFinished(() => {
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });
  const requests = new FakeRequestHub();
  /** A second start finds what the first has left behind. */
  const start = async (hub = new FakeRequestHub()) => {
    const application = { getAppPath: () => join(appDataPath, "program") };
    providePlatformShell({ requests: hub, application } as unknown as Shell);
    const started = new VaultSubsystem(eventBus, vaults, appDataPath);
    await started.initialize();
    onTestFinished(async () => {
      await started.refreshVaultManifest("");
      await started.shutdown();
    });
    return started;
  };
  const subsystem = await start(requests);

  /** The answer's data, or the message of its failure. */
  const ask = async (channel: string, request: object = {}) => {
    const answer = await requests.invoke(channel, request);
    const { data, error } = answer as { data: Record<string, unknown>; error?: { message: string } };
    return error ? error.message : data;
  };
  const create = async (name: string, dataPath?: string) => {
    const { vault, error } = await subsystem.handleCreateVault({ userId: "anna", name, dataPath });
    if (!vault) throw new Error(error);
    return vault;
  };
  const countActive = (ownerId: string) =>
    api.get("actors.db").all("SELECT id FROM vaults WHERE active = 1 AND owner_id = ?", ownerId).length;
  return {
    api,
    appDataPath,
    ask,
    countActive,
    create,
    eventBus,
    events,
    scheduler,
    start,
    subsystem,
    vaults,
  };
}

/** Keeps tasks as the scheduler does, but runs none. */
export class FakeScheduler {
  readonly tasks = new Map<
    string,
    Pick<ScheduledTaskConfig, "id" | "enabled" | "actionInput"> & { readonly taskKind?: string }
  >();
  readonly blocked = new Set<string>();
  readonly executing = new Set<string>();

  add(id: string, vaultId: unknown, enabled = true, taskKind = "import"): void {
    this.tasks.set(id, { id, enabled, taskKind, actionInput: { vaultId } });
  }

  getAllTasks() {
    return [...this.tasks.values()];
  }

  getTasksByKind(kind: string) {
    return [...this.tasks.values()].filter(({ taskKind = "import" }) => taskKind === kind);
  }

  getTask(taskId: string) {
    return this.tasks.get(taskId);
  }

  isTaskExecuting(taskId: string): boolean {
    return this.executing.has(taskId);
  }

  blockTaskExecution(taskId: string): void {
    this.blocked.add(taskId);
  }

  unblockTaskExecution(taskId: string): void {
    this.blocked.delete(taskId);
  }

  async disableTask(taskId: string): Promise<void> {
    this.tasks.get(taskId)!.enabled = false;
  }

  async enableTask(taskId: string): Promise<void> {
    this.tasks.get(taskId)!.enabled = true;
  }

  async unregisterTask(taskId: string): Promise<void> {
    this.tasks.delete(taskId);
  }
}
