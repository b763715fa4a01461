import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { ExportEventType } from "../../../../../shared/channels/export.ts";
import type { Shell } from "../../../../shell/api/shell.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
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
import { ExportV2Subsystem } from "../export-v2-subsystem.ts";

export const VAULT = "vault-1a";
export const NOTES = "guid-of-notes";

/** Starts the exports of a user whose vault holds the datastore "Notes" with one text. */
export async function startExports({ scheduler }: { readonly scheduler?: SchedulerSubsystem } = {}) {
  vi.stubEnv("TEST_HARNESS", "true");
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const folder = dirname(dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`));
  const user = userContext(VAULT);
  user.updatePath("environment", "vaults", [{ ...user.vaults[0]!, path: folder }]);
  const actions = new ActionRegistry();
  const container = DIContainer.getInstance();
  const vaults = { resolveActiveVaultId: async () => VAULT, getActiveVaultId: () => VAULT };
  container.bind(ServiceTokens.ActionRegistry, actions, { type: "singleton" });
  container.bind(ServiceTokens.VaultSubsystem, vaults as never, { type: "singleton" });

  const datasource = addRow(vault, "datasource", { name: "markdown" });
  const addDatastore = (guid: string, values: object = {}) =>
    addRow(vault, "datastore", { guid, name: guid, datasource, status: "active", ...values });
  const datastore = addDatastore(NOTES, { name: "Notes" });
  addRow(vault, "block", { source_uid: "a", content: "Buy tea", datastore, container: null, is_entry: 1 });

  const eventBus = new CentralEventBus();
  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (type.startsWith("export:")) events.push([type, data as Record<string, unknown>]);
  });
  const readers = new VaultReaders();
  const subsystem = new ExportV2Subsystem(eventBus, {
    ...{ dbInfra, readers, appVersion: "1.0.0", ...(scheduler && { scheduler }) },
    contextService: { getActiveUserContext: async () => user },
    datastores: {
      findDatastoreOpenToAi: async (_, key) => findDatastoreOpenToAi(vault, key),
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
    container.reset();
  });
  return {
    ...{
      actions,
      addDatastore,
      datastore,
      eventBus,
      events,
      folder,
      open,
      outputPath,
      subsystem,
      user,
      vault,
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
