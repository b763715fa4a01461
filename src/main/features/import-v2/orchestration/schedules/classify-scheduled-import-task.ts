/*
 * Decides whether a scheduled import is registered again, disabled or pruned. It looks at the
 * shape of the task's input, then for the vault, then for the datastore, and stops at the first
 * clear answer. Look-ups that throw lead to registration with a warning, so a passing fault
 * doesn't cost the user a schedule. The services are looked up anew at each call, and nothing is
 * changed here: the caller has to act on the answer.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "../../../../../../shared/values.ts";
import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { createSystemDatabaseAPI } from "../../../../database/create-system-database-api.ts";
import type { DatabaseAPI } from "../../../../database/database-api.ts";
import { vaultDatabaseNames } from "../../../../database/vault-names.ts";
import type { ScheduledTaskConfig } from "../../../../services/scheduler/scheduled-task-config.ts";
import { listEventSequences } from "../../packages/event-folders.ts";

/**
 * A `warning` means that the task is kept although its vault or datastore couldn't be confirmed.
 */
export type TaskBinding =
  | { readonly disposition: "register"; readonly warning?: string }
  | { readonly disposition: "prune" | "disable"; readonly reason: string };

/** Whether a task of an earlier start still has something to keep up to date. What can't be found out counts as yes. */
export async function classifyScheduledImportTaskBinding({
  actionInput,
}: Pick<ScheduledTaskConfig, "actionInput">): Promise<TaskBinding> {
  if (!isRecord(actionInput)) {
    return { disposition: "prune", reason: "malformed actionInput (not an object)" };
  }
  const { vaultId, datastoreId } = actionInput;
  if (!isName(vaultId)) return { disposition: "disable", reason: "schedule missing vaultId" };
  const vaults = findService(ServiceTokens.VaultSubsystem);
  if (!vaults) return keepWith("VaultSubsystem unavailable during scheduled task validation");
  try {
    // Awaited inside the try, so that a rejected look-up reaches the catch. Only a clear no prunes
    // the task.
    if (!(await vaults.hasVault(vaultId))) {
      return { disposition: "prune", reason: `vault not found: ${vaultId}` };
    }
  } catch {
    return keepWith(`vault lookup indeterminate: ${vaultId}`);
  }
  // A task that names no datastore has nothing more to look up, so the vault is enough.
  if (!isName(datastoreId)) return { disposition: "register" };
  try {
    const datastores = openVaultDatabase(vaultId).vault(vaultId);
    if (datastores.get("SELECT 1 FROM datastore WHERE guid = ?", datastoreId)) {
      return { disposition: "register" };
    }
    // A missing row alone proves little, as the database may be new. A recorded deletion settles
    // it. Without one, event folders on disk keep the task: with no row, no deletion and a folder
    // for event 1, it is registered with a warning.
    const isDeleted = datastores.get("SELECT 1 FROM event_delete WHERE datastore_guid = ?", datastoreId);
    if (isDeleted || !(await canBeRebuilt(vaultId, datastoreId))) {
      return { disposition: "prune", reason: `datastore not found: ${datastoreId}` };
    }
  } catch {
    // Nobody can tell either.
  }
  return keepWith(`datastore lookup indeterminate: ${datastoreId}`);
}

/** The vault's database may be a new one in place of one that was lost. */
async function canBeRebuilt(vaultId: string, datastoreGuid: string): Promise<boolean> {
  const dataPath = await findService(ServiceTokens.FileSystemInfra)?.vaultService.getVaultDataPath(vaultId);
  if (!dataPath) return false;
  return (await listEventSequences(join(dataPath, "datastores", datastoreGuid))).length > 0;
}

/** As the application itself. Opening a missing database would create an empty one in its place. */
export function openVaultDatabase(vaultId: string): DatabaseAPI {
  const path = findService(ServiceTokens.DatabaseInfra)?.connectionManager.getDatabasePath(
    vaultDatabaseNames(vaultId).blocks,
  );
  // The classification above catches this, so a vault whose database file is gone keeps its tasks
  // with a warning.
  if (!path || !existsSync(path)) throw new Error(`The vault has no database: ${vaultId}`);
  return createSystemDatabaseAPI();
}

function keepWith(warning: string): TaskBinding {
  return { disposition: "register", warning };
}

/**
 * An empty string counts as no name: as `vaultId` it disables the task, as `datastoreId` it skips
 * the look-up.
 */
function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
