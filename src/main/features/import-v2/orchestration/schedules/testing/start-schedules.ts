import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import type { Shell } from "../../../../../../shell/api/shell.ts";
import { DIContainer } from "../../../../../core/container/di-container.ts";
import { CentralEventBus } from "../../../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../../../../core/platform/platform-shell.ts";
import { InMemoryContextPersistence } from "../../../../../database/context/in-memory-context-persistence.ts";
import { createUserExecutionContext } from "../../../../../database/context/permission-templates.ts";
import { DatabaseAPI } from "../../../../../database/database-api.ts";
import { initializeActorsDatabase } from "../../../../../database/initialize-actors-database.ts";
import { tempInfrastructure } from "../../../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../../../database/vault/testing/temp-vault.ts";
import { VAULT_MANIFEST_FILENAME } from "../../../../../filesystem/vaults/vault-manifest-filename.ts";
import { FakeRequestHub } from "../../../../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { SchedulerSubsystem } from "../../../../../services/scheduler/scheduler-subsystem.ts";
import { bindServices } from "../../../../../services/testing/bind-services.ts";
import { SourceDiscovery } from "../../discovery/source-discovery.ts";
import { localSourceFiles } from "../../discovery/testing/local-source-files.ts";

export const VAULT = "vault-1a";

/** Starts the scheduler of a user with one vault. What its tasks invoke does nothing. */
export async function startSchedules() {
  const infrastructure = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeActorsDatabase(api);
  await initializeVaultDatabase(api, VAULT);
  const home = tempFolder();
  writeFileSync(join(home, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: VAULT }));
  const bus = new CentralEventBus();
  const vaults = [{ id: VAULT, name: "Notes", path: home, ownerId: "ann", createdAt: 1, updatedAt: 1 }];
  const user = createUserExecutionContext(new InMemoryContextPersistence(), bus, { userId: "ann", vaults });
  const contextService = { getActiveUserContext: async () => user };
  const activeVault = { id: VAULT as string | null };
  const invoke = vi.fn(async (..._: unknown[]) => ({ success: true as const, data: {} }));
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
  bindServices({
    DatabaseInfra: infrastructure,
    ContextInfra: { appContext: appContext(), contextService },
    VaultSubsystem: {
      hasVault: async (vaultId: string) => vaultId === VAULT,
      resolveActiveVaultId: async () => activeVault.id,
      isBeingDeleted: () => false,
      isBeingRebuilt: () => false,
      whenRebuilt: async () => {},
    },
  });
  const registry = { get: () => undefined, register() {}, deregister() {}, discover: () => [], invoke };
  bindServices({ ActionRegistry: registry });

  const schedulers: SchedulerSubsystem[] = [];
  /** A second one finds what the first has left behind. */
  const startScheduler = async () => {
    const scheduler = new SchedulerSubsystem(bus);
    schedulers.push(scheduler);
    await scheduler.initialize();
    bindServices({ SchedulerSubsystem: scheduler });
    return scheduler;
  };
  onTestFinished(async () => {
    for (const scheduler of schedulers) await scheduler.shutdown();
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });
  const logger = OTelLoggerFactory.getLogger("kestrune.test");
  return {
    activeVault,
    home,
    invoke,
    logger,
    startScheduler,
    scheduler: await startScheduler(),
    backups: join(home, "data", "Roam Research", "backups"),
    discovery: new SourceDiscovery({ files: localSourceFiles(home), logger, listImports: () => [] }),
    addDatastore: (guid: string, values: object) =>
      addRow(api.vault(VAULT), "datastore", {
        guid,
        name: guid,
        status: "active",
        datasource: addRow(api.vault(VAULT), "datasource", {}),
        ...values,
      }),
    actors: api.get("actors.db"),
  };
}
