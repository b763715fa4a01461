import { stat } from "node:fs/promises";
import { join } from "node:path";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { VaultRecord } from "../../../database/context/execution-context-state.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { toVaultId, vaultDatabaseNames } from "../../../database/vault-names.ts";

/** A vault of the active user. */
export interface ImportVault {
  readonly id: string;
  /** The data folder. */
  readonly path: string;
  readonly databasePath: string;
  readonly userId: string;
  /** Not to be kept across an `await`: a refresh may close it. */
  readonly connect: () => QueryConnection;
}

export function datastoreFolder({ path }: ImportVault, datastoreGuid: string): string {
  return join(path, "datastores", datastoreGuid);
}

/**
 * The active vault when no other is named. Fails for one that the active user may not use, and for one into which
 * nothing can be imported now: a folder that is made anew would hide that the drive with the real one is missing.
 */
export async function openImportVault(vaultId?: string): Promise<ImportVault> {
  const contextService = findService(ServiceTokens.ContextInfra)?.contextService;
  const infrastructure = findService(ServiceTokens.DatabaseInfra);
  if (!contextService || !infrastructure) throw new Error("No active user context");
  const vaults = findService(ServiceTokens.VaultSubsystem);
  const wanted = vaultId || (await vaults?.resolveActiveVaultId());
  if (!wanted) throw new Error("No active vault selected");
  const id = toVaultId(wanted);
  const context = await contextService.getActiveUserContext(id);
  const vault = context.vaults.find((each) => toVaultId(each.id) === id);
  if (!vault) throw new Error(`No access to vault "${wanted}"`);
  await requireVaultFolder(vault);
  if (vaults?.isBeingDeleted(vault.id)) throw new Error(`The vault "${vault.name}" is being deleted.`);
  return {
    id: vault.id,
    path: vault.path,
    databasePath: infrastructure.connectionManager.getDatabasePath(vaultDatabaseNames(id).blocks),
    userId: context.actorId,
    connect: () => new DatabaseAPI(context, infrastructure).vault(id),
  };
}

async function requireVaultFolder({ name, path }: Pick<VaultRecord, "name" | "path">): Promise<void> {
  const isFolder = await stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
  if (isFolder) return;
  const advice = "If it is on a drive that isn't connected, connect it and try again.";
  throw new Error(`The folder of the vault "${name}" can't be found: ${path}. ${advice}`);
}
