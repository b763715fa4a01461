import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import type { Shell } from "../../../../../shell/api/shell.ts";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../../../core/platform/platform-shell.ts";
import { WorkerPoolSubsystem } from "../../../../core/workers/worker-pool-subsystem.ts";
import { InMemoryContextPersistence } from "../../../../database/context/in-memory-context-persistence.ts";
import { createUserExecutionContext } from "../../../../database/context/permission-templates.ts";
import { DatabaseAPI } from "../../../../database/database-api.ts";
import { tempInfrastructure } from "../../../../database/testing/temp-infrastructure.ts";
import { appContext } from "../../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../../database/vault/initialize-vault-database.ts";
import { VAULT_MANIFEST_FILENAME } from "../../../../filesystem/vaults/vault-manifest-filename.ts";
import { FakeRequestHub } from "../../../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { bindServices } from "../../../../services/testing/bind-services.ts";
import { type ImportOptions, ImportV2Subsystem } from "../import-v2-subsystem.ts";

export const VAULT = "vault-1a";

const WORKER_SCRIPTS = join(import.meta.dirname, "../../../../../workers");

/** Starts the imports of a user with one vault, with real threads. */
export async function startImports(options: ImportOptions = {}, vaultPath = tempFolder()) {
  const infrastructure = tempInfrastructure({}, VAULT);
  mkdirSync(join(vaultPath, "datastores"));
  writeFileSync(join(vaultPath, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: VAULT }));
  const api = new DatabaseAPI(appContext(), infrastructure);
  await initializeVaultDatabase(api, VAULT);
  const requests = new FakeRequestHub();
  providePlatformShell({ requests } as unknown as Shell);
  const eventBus = new CentralEventBus();
  const workerPool = new WorkerPoolSubsystem(eventBus, {
    logger: OTelLoggerFactory.getLogger("kestrune.test"),
    enabledPoolTypes: ["utility"],
    workerBasePath: WORKER_SCRIPTS,
  });
  await workerPool.initialize();
  const user = createUserExecutionContext(new InMemoryContextPersistence(), eventBus, {
    userId: "ann",
    vaults: [{ id: VAULT, name: "Notes", path: vaultPath, ownerId: "ann", createdAt: 1, updatedAt: 1 }],
  });
  const invalidations: object[] = [];
  bindServices({
    DatabaseInfra: infrastructure,
    ContextInfra: { contextService: { getActiveUserContext: async () => user } },
    WorkerPoolSubsystem: workerPool,
    VaultSubsystem: {
      getActiveVaultId: () => null,
      isBeingDeleted: () => false,
      isBeingRebuilt: () => false,
      whenRebuilt: async () => {},
      resolveActiveVaultId: async () => VAULT,
    },
    DatastoreSubsystem: {
      publishCacheInvalidation: (change: object) => invalidations.push(change),
      ensureResourceIndexForDatastore: async () => {},
      consumeReconciliationOutcome: () => null,
      getIndexRebuildState: () => ({ rebuiltOnOpen: false, reason: null }),
    },
  });

  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (/^(?:import|update|reparse):v2:/.test(type)) events.push([type, data as Record<string, unknown>]);
  });
  const imports = new ImportV2Subsystem(eventBus);
  await imports.initialize({ tempDir: tempFolder(), ...options });
  onTestFinished(async () => {
    await imports.shutdown();
    await workerPool.shutdown();
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });
  return {
    eventBus,
    events,
    imports,
    infrastructure,
    invalidations,
    requests,
    vault: () => api.vault(VAULT),
    vaultPath,
  };
}

/** A request to import one page with a child, unless told otherwise. */
export function importRequest(values: Partial<ImportInput> = {}): ImportInput {
  const pages = [{ id: "page", title: "Page", children: [{ id: "child", content: "Text" }] }];
  return {
    datasourceName: "test",
    datastoreName: "Notes",
    datastoreDescription: "",
    importType: "manual",
    source: { type: "data", data: { pages } },
    ...values,
  };
}
