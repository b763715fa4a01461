import { onTestFinished, vi } from "vitest";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempFolder, tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import { CollectionSubsystem } from "../collection-subsystem.ts";

export const VAULT = "vault-1a";

/** Starts the collections of a user with one vault, which has a datastore. */
export async function startCollections() {
  vi.stubEnv("TEST_HARNESS", "true");
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const readers = new VaultReaders();
  const actions = new ActionRegistry();
  DIContainer.getInstance().bind(ServiceTokens.ActionRegistry, actions, { type: "singleton" });

  const eventBus = new CentralEventBus();
  const events: [type: string, data: Record<string, unknown>][] = [];
  eventBus.subscribe(({ type, data }) => {
    if (/^(collection|datagrid):/.test(type)) events.push([type, data as Record<string, unknown>]);
  });
  const user = userContext(VAULT);
  const contextService = { getActiveUserContext: async () => user };
  const unfinishedFolders = tempFolder();
  const parts = { contextService, dbInfra, readers, appVersion: "1.0.0", unfinishedFolders };
  const createSubsystem = () => new CollectionSubsystem(eventBus, parts);
  const subsystem = createSubsystem();
  await subsystem.initialize();
  events.length = 0;
  onTestFinished(async () => {
    await subsystem.shutdown();
    await readers.shutdown();
    DIContainer.getInstance().reset();
  });

  const service = subsystem.getService();
  const datasource = addRow(vault, "datasource", { name: "files" });
  const addDatastore = (values: object = {}) => addRow(vault, "datastore", { datasource, ...values });
  const notes = addDatastore({ name: "Notes" });
  return {
    actions,
    datasource,
    unfinishedFolders,
    dbInfra,
    events,
    notes,
    service,
    subsystem,
    user,
    vault,
    addDatastore,
    createSubsystem,
    /** What the window gets. */
    async ask(channel: string, request: object) {
      const answer = await subsystem.handleIpcRequest(channel, { vaultId: VAULT, ...request });
      return (answer as { data: unknown }).data;
    },
    addBlocks(uids: string, datastore = notes) {
      for (const uid of uids)
        addRow(vault, "block", { source_uid: uid, content: `Text of ${uid}`, datastore });
    },
    /** Answers the collection's id and guid. Each letter stands for a block. */
    async addCollection(uids: string, name = "Reading") {
      const request = { name, orderedBlockUids: [...uids] };
      const created = await service.createWithItems(VAULT, request);
      if (!created.success) throw new Error(created.error);
      return { id: created.collection._id, guid: created.collection.guid };
    },
    /** The items that the collection still has, with their positions. */
    listPositions(collectionId: number) {
      const sql = `
        SELECT group_concat(block_source_uid || position, ' ' ORDER BY position) AS items
        FROM vault_collection_item WHERE collection_id = ? AND state = 'live'`;
      return vault.get<{ items: string | null }>(sql, collectionId)?.items ?? "";
    },
  };
}
