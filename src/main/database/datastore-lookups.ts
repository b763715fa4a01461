import type Database from "better-sqlite3";
import type { DatabaseAPI } from "./database-api.ts";
import { stripVaultPrefix } from "./vault-names.ts";

/** Whether the datastore's deletion was already recorded, so that a resumed one is not recorded twice. */
export async function datastoreDeletionEventExists(
  api: DatabaseAPI,
  vaultId: string,
  datastoreGuid: string,
): Promise<boolean> {
  const event = api
    .vault(stripVaultPrefix(vaultId))
    .get("SELECT event_id FROM event_delete WHERE datastore_guid = ? LIMIT 1", datastoreGuid);
  return event !== undefined;
}

export function findDatastoreIdByGuid(vault: Database.Database, datastoreGuid: string): number | undefined {
  return vault
    .prepare<[string], number>("SELECT _id FROM datastore WHERE guid = ? LIMIT 1")
    .pluck()
    .get(datastoreGuid);
}
