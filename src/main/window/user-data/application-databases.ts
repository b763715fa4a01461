import { join } from "node:path";
import { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import type { ClearingDetails } from "./clearing-details.ts";
import { deleteDatabaseFileSet } from "./delete-database-file-set.ts";

// Some systems release a closed file only after a moment.
const SETTLE_PAUSE_MS = 100;

/** False when there are no connections to close. */
export async function closeDatabases(...names: string[]): Promise<boolean> {
  // It reads the databases of conversations and events over a connection of its own.
  findService(ServiceTokens.ThreadObservabilitySubsystem)?.closeDatabases();
  const container = DIContainer.getInstance();
  if (!container.hasBinding(ServiceTokens.DatabaseInfra)) return false;
  const { connectionManager } = container.resolve(ServiceTokens.DatabaseInfra);
  for (const name of names) await connectionManager.closeConnection(name);
  return true;
}

/** A failure does not keep the database from being deleted. */
export async function closeOwnDatabase(name: string, details: ClearingDetails): Promise<void> {
  try {
    await closeDatabases(name);
  } catch (error) {
    details.connectionManagerCloseError = messageOf(error);
  }
}

export function settle(): Promise<void> {
  return wait(SETTLE_PAUSE_MS);
}

/** Deletes the one database of a category, and answers why it stayed if it did. */
export async function deleteOwnDatabase(
  name: string,
  details: ClearingDetails,
  key: string,
): Promise<string | undefined> {
  await settle();
  details.databaseDeleted = await deleteDatabaseFileSet(locateDatabase(name), details, key);
  details.deletedFiles = details[`${key}FilesDeleted`];
  return details.databaseDeleted ? undefined : String(details[`${key}DeleteError`]);
}

export function locateDatabase(name: string): string {
  return join(getCommonUserPath("database"), name);
}

/** Changes the registry of users, agents and vaults, and answers how many rows that concerned. */
export function changeActorRows(sql: string, ...parameters: unknown[]): number {
  return createSystemDatabaseAPI()
    .get("actors.db")
    .run(sql, ...parameters).changes;
}
