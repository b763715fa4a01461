import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { ExportEventType } from "../../../../../shared/channels/export.ts";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import { findDatastoreOpenToAi } from "../../datastore/datastore-queries.ts";
import type { SchedulerSubsystem } from "../../scheduler/scheduler-subsystem.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { ExportV2Subsystem } from "../export-v2-subsystem.ts";

export const VAULT = "vault-1a";
export const NOTES = "guid-of-notes";

interface ExportsSetting {
  readonly scheduler?: SchedulerSubsystem;
  /** Further ones of the user, whose databases can't be read. */
  readonly lostVaults?: readonly string[];
}

/** Starts the exports of a user whose vault holds the datastore "Notes" with one text. */
export async function startExports({ scheduler, lostVaults = [] }: ExportsSetting = {}) {
  vi.stubEnv("TEST_HARNESS", "true");
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const folder = dirname(dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`));
  const user = userContext(VAULT);
  const ownVault = { ...user.vaults[0]!, path: folder };
  user.updatePath("environment", "vaults", [ownVault, ...lostVaults.map((id) => ({ ...ownVault, id }))]);
  const actions = new ActionRegistry();
  const activeVault = { id: VAULT };
  const vaults = {
    resolveActiveVaultId: async () => activeVault.id,
    getActiveVaultId: () => activeVault.id,
    hasVault: async (id: string) => user.vaults.some((known) => known.id === id),
  };
  bindServices({
    ActionRegistry: actions,
    VaultSubsystem: vaults,
    DatabaseInfra: dbInfra,
    ContextInfra: { appContext: appContext() },
  });

  const datasource = addRow(vault, "datasource", { name: "markdown" });
  const addDatastore = (guid: string, values: object = {}) =>
    addRow(vault, "datastore", { guid, name: guid, datasource, status: "active", ...values });
  const datastore = addDatastore(NOTES, { name: "Notes" });
  const addEntry = (source_uid: string, content = source_uid) =>
    addRow(vault, "block", {
      source_uid,
      content,
      annotations_text: content,
      datastore,
      container: null,
      is_entry: 1,
    });
  addEntry("a", "Buy tea");

  const eventBus = new CentralEventBus();
  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (type.startsWith("export:")) events.push([type, data as Record<string, unknown>]);
  });
  const readers = new VaultReaders();
  const subsystem = new ExportV2Subsystem(eventBus, {
    dbInfra,
    readers,
    appVersion: "1.0.0",
    ...(scheduler && { scheduler }),
    contextService: { getActiveUserContext: async () => user },
    listVaultIds: async () => user.vaults.map(({ id }) => id),
    whenVaultsReady: async () => {},
    datastores: {
      findDatastoreOpenToAi: async (_, key) => findDatastoreOpenToAi(vault, key),
      getDatastoreById: async (_, id) =>
        (vault.get("SELECT * FROM datastore WHERE _id = ?", id) ?? null) as never,
      getDatastoreByGuid: async (_, guid) =>
        (vault.get(
          `SELECT datastore.*, datasource.name AS datasourceName
          FROM datastore JOIN datasource ON datasource._id = datastore.datasource WHERE guid = ?`,
          guid,
        ) ?? null) as never,
    },
  });
  await subsystem.initialize({ tempDir: join(folder, "temp") });
  const outputPath = join(folder, "output");
  mkdirSync(outputPath);
  const open = vi.fn(async () => ({ canceled: false, filePaths: [outputPath] }));
  providePlatformShell({ dialogs: { open } } as unknown as Shell);
  onTestFinished(async () => {
    await subsystem.shutdown();
    await readers.shutdown();
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });
  return {
    actions,
    activeVault,
    addDatastore,
    addEntry,
    datastore,
    eventBus,
    events,
    folder,
    open,
    outputPath,
    subsystem,
    user,
    vault,
    /** Opens an empty vault in the window. */
    async openOtherVault() {
      const id = "vault-2b";
      mkdirSync(join(dirname(folder), id));
      await initializeVaultDatabase(api, id);
      user.updatePath("environment", "vaults", [...user.vaults, { ...user.vaults[0]!, id }]);
      activeVault.id = id;
    },
    /** What the window gets. */
    async ask(channel: string, request?: object) {
      const answer = (await subsystem.handleIpcRequest(channel, request)) as { data?: unknown };
      return "data" in answer ? answer.data : answer;
    },
    request: { datastoreId: NOTES, datastoreName: "Notes", targetFormat: "markdown", outputPath },
    /** Answers the event with which the export ended. */
    waitForEnd: () =>
      vi.waitUntil(
        () =>
          events.find(([type]) => type === ExportEventType.COMPLETED || type === ExportEventType.FAILED)?.[1],
        { timeout: 20_000 },
      ),
  };
}
