import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { DatabaseOperation } from "../access/database-operation.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError, PermissionDeniedError } from "../database-errors.ts";
import { vaultDatabaseName } from "../vault-names.ts";

/** Fails unless the actor may do this with the vault's database as a whole. */
export async function checkVaultAccess(
  api: DatabaseAPI,
  vaultId: string,
  operation: DatabaseOperation,
): Promise<void> {
  if (!mayAccess(api, vaultDatabaseName(vaultId), operation)) {
    throw new PermissionDeniedError("vault", vaultId, operation);
  }
}

function mayAccess(api: DatabaseAPI, vaultId: string, operation: DatabaseOperation): boolean {
  const { context } = api;
  switch (context.type) {
    case "app":
      return true;
    case "user":
      return isOwner(api, vaultId);
    case "agent":
      return operation === "read" && context.vaults.some(({ id }) => id === vaultId);
    default:
      return false;
  }
}

function isOwner({ context, infra }: DatabaseAPI, vaultId: string): boolean {
  let vault: { owner_id: string | null } | undefined;
  try {
    const actors = infra.connectionManager.getConnection("actors.db");
    vault = actors.get("SELECT owner_id FROM vaults WHERE id = ?", vaultId);
  } catch (error) {
    const logger = OTelLoggerFactory.getLogger("kestrune.database.vault");
    logger.warn("[VaultLifecycle] Access refused: the vault's owner cannot be read", { vaultId, error });
    return false;
  }
  if (!vault) throw new DatabaseAPIError(`Vault not found: ${vaultId}`, "VAULT_NOT_FOUND");
  return vault.owner_id === context.actorId;
}
