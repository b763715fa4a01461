/*
 * Builds a CollectionSubsystem on a test vault and hands out its parts, with helpers that fill and
 * read the vault. Blocks are named by single letters: addBlocks writes them as rows, while
 * addCollection goes through the service. Either may come first, since a collection may name
 * blocks that don't exist.
 */
import { onTestFinished } from "vitest";
import { tempFolder } from "../../../database/testing/temp-infrastructure.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import { openTestVault } from "../../testing/open-test-vault.ts";
import { startSubsystem } from "../../testing/start-subsystem.ts";
import { CollectionSubsystem } from "../collection-subsystem.ts";

export const VAULT = "vault-1a";

/** Starts the collections of a user with one vault, which has a datastore. */
export async function startCollections() {
  const { contextService, dbInfra, user, vault } = await openTestVault(VAULT);
  const readers = new VaultReaders();
  const actions = new ActionRegistry();
  const unfinishedFolders = tempFolder();
  const parts = { contextService, dbInfra, readers, appVersion: "1.0.0", unfinishedFolders };
  // Registered before the start, so that the readers are shut down even where starting fails.
  onTestFinished(() => readers.shutdown());
  const started = await startSubsystem((eventBus) => new CollectionSubsystem(eventBus, parts), {
    ActionRegistry: actions,
  });
  const { eventBus, events, subsystem } = started;

  const service = subsystem.getService();
  const datasource = addRow(vault, "datasource", { name: "files" });
  // The given values come last and may replace the datasource, which the datastores otherwise
  // share.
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
    ask: (channel: string, request: object) => started.ask(channel, { vaultId: VAULT, ...request }),
    createSubsystem: () => new CollectionSubsystem(eventBus, parts),
    // Going through the string gives one block for each character. The same letter with another
    // datastore makes a second block of the same source id.
    addBlocks(uids: string, datastore = notes) {
      for (const uid of uids)
        addRow(vault, "block", { source_uid: uid, content: `Text of ${uid}`, datastore });
    },
    /** Answers the collection's id and guid. Each letter stands for a block. */
    async addCollection(uids: string, name = "Reading") {
      // The order of the letters becomes the order of the items.
      const request = { name, orderedBlockUids: [...uids] };
      const created = await service.createWithItems(VAULT, request);
      if (!created.success) throw new Error(created.error);
      return { id: created.collection._id, guid: created.collection.guid };
    },
    /** The items that the collection still has, with their positions. */
    listPositions(collectionId: number) {
      // Items c at 0 and a at 2 give "c0 a2". Without live items group_concat gives null, which
      // becomes an empty string.
      const sql = `
        SELECT group_concat(block_source_uid || position, ' ' ORDER BY position) AS items
        FROM vault_collection_item WHERE collection_id = ? AND state = 'live'`;
      return vault.get<{ items: string | null }>(sql, collectionId)?.items ?? "";
    },
  };
}
