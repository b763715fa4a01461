/*
 * Derives an actor's rights from its execution context and tests them against the vault of a
 * collection. The application bypasses the derivation and leaves an audit entry instead. For
 * others, operationsOf gives the operations by type and trust, and getVectorPermissions spreads
 * them over the vaults of the context. Both checks search that list, so a right that is missing
 * there is denied.
 */
import { auditAppAccess } from "../../database/context/audit-app-access.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { type CollectionManager, normalizeVaultId } from "./collection-manager.ts";
import { VectorPermissionDeniedError } from "./vector-errors.ts";

export type VectorOperation = "read" | "write" | "delete";

export interface VectorPermission {
  /** Without its prefix. */
  readonly vaultId: string;
  readonly operations: readonly VectorOperation[];
}

/** Decides what an actor may do with the vectors of which vaults. Only the application itself may do everything. */
export class VectorPermissionChecker {
  readonly #collectionManager: CollectionManager;

  constructor(collectionManager: CollectionManager) {
    this.#collectionManager = collectionManager;
  }

  checkCollectionAccess(context: ExecutionContext, collectionName: string, operation: VectorOperation): void {
    if (context.type === "app") {
      auditAppAccess("app", operation, `vector/${collectionName}`);
      return;
    }
    const vaultId = this.#collectionManager.extractVaultId(collectionName);
    const isAllowed = this.getVectorPermissions(context).some(
      (permission) => permission.vaultId === vaultId && permission.operations.includes(operation),
    );
    // Also reached when the context has no vaults, since some() is false for an empty list.
    if (!isAllowed) throw new VectorPermissionDeniedError(collectionName, operation, context.type);
  }

  hasVaultAccess(context: ExecutionContext, vaultId: string): boolean {
    const bareId = normalizeVaultId(vaultId);
    if (context.type === "app") {
      auditAppAccess("app", "access-check", `vector/vault-${bareId}`);
      return true;
    }
    // One permission of whatever kind is enough. A sandboxed agent fails even for a vault in its
    // context, because without operations it gets no permissions.
    return this.getVectorPermissions(context).some((permission) => permission.vaultId === bareId);
  }

  getVectorPermissions(context: ExecutionContext): VectorPermission[] {
    const operations = operationsOf(context);
    // Without this, vaults would be listed with empty operations, and hasVaultAccess, which looks
    // at the vault alone, would let them through.
    if (operations.length === 0) return [];
    return context.vaults.map(({ id }) => ({ vaultId: normalizeVaultId(id), operations }));
  }
}

function operationsOf({ type, trustLevel }: ExecutionContext): readonly VectorOperation[] {
  if (type === "user") return ["read", "write", "delete"];
  // Whatever isn't named here, plugins included, falls through to no operations.
  return type === "agent" && trustLevel === "trusted" ? ["read"] : [];
}
