import type { ConnectionManager } from "../../../database/connection/connection-manager.ts";
import { stripVaultPrefix, toVaultId } from "../../../database/vault-names.ts";
import type { Operation } from "../../event-store/event-store-row.ts";

export const DATASTORE_MUTATION_OPERATION_TYPES = [
  "import",
  "update",
  "reparse",
  "datastore.delete",
] as const;

export const EVENT_STORE_DATABASE = "eventstore.db";

/** What is changing datastores of this vault now, the latest first. Fails when the event store can't be read. */
export function findRunningDatastoreMutations(
  connectionManager: Pick<ConnectionManager, "getConnection">,
  vaultId: string,
): Operation[] {
  const connection = connectionManager.getConnection(EVENT_STORE_DATABASE);
  const running = connection.compose
    .selectFrom("operations")
    .selectAll()
    .where("status", "=", "running")
    .where("type", "in", DATASTORE_MUTATION_OPERATION_TYPES)
    .where("vault_id", "in", [toVaultId(vaultId), stripVaultPrefix(vaultId)])
    // A crash leaves a deletion's operation open, which its resumption never ends.
    .where((where) =>
      where.or([
        where("type", "!=", "datastore.delete"),
        where("started_at", ">=", Math.floor(performance.timeOrigin)),
      ]),
    )
    .orderBy("started_at", "desc");
  return connection.all(running) as Operation[];
}
