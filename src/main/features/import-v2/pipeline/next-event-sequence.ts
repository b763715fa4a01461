import { PACKAGE_EVENT_TABLES } from "../../../database/vault/schema/event-tables.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { EventPackageManager } from "../packages/event-package-manager.ts";

const HIGHEST_OF_EACH_TABLE = PACKAGE_EVENT_TABLES.map(
  ({ name }) =>
    `SELECT MAX(event_sequence) AS highest FROM ${name}
     WHERE datastore_guid = ? AND event_sequence IS NOT NULL`,
).join(" UNION ALL ");

/** The highest number that the vault has recorded for an event of the datastore, even if its package was lost. */
export function highestEventSequence(vault: WorkerDbClient, datastoreGuid: string): number {
  const sql = `SELECT COALESCE(MAX(highest), 0) AS highest FROM (${HIGHEST_OF_EACH_TABLE})`;
  const guids = PACKAGE_EVENT_TABLES.map(() => datastoreGuid);
  return vault.executeSync(sql, guids).rows[0]!.highest as number;
}

/** A number that no event of the datastore has, neither in the vault's records nor on disk. */
export async function nextEventSequence(
  vault: WorkerDbClient,
  vaultPath: string,
  datastoreGuid: string,
): Promise<number> {
  const nextOnDisk = await new EventPackageManager(vaultPath).getNextSequence(datastoreGuid);
  return Math.max(nextOnDisk, highestEventSequence(vault, datastoreGuid) + 1);
}
