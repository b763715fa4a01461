import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import { DatastoreSchedules } from "../datastore/deletion/datastore-schedules.ts";

/** What is written in a project can be exported regularly. */
export function findProjectSchedules(
  { id: vaultId, connect }: Pick<UserVault, "id" | "connect">,
  datastoreId: number,
  logger: NamedLogger,
): DatastoreSchedules | undefined {
  const scheduler = findService(ServiceTokens.SchedulerSubsystem);
  const datastore = connect().get<{ guid: string }>("SELECT guid FROM datastore WHERE _id = ?", datastoreId);
  return (
    scheduler && datastore && new DatastoreSchedules(scheduler, { vaultId, guid: datastore.guid }, logger)
  );
}
