/*
 * Refuses a vault-scoped action when no vault is active or when the active one isn't among those
 * that the actor may enter; other actions pass unseen.
 */
import { isVaultAllowed } from "../../../database/context/is-vault-allowed.ts";
import type { ActionInvocationContext } from "../action-definition.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";
import type { Refusal } from "../refusal.ts";

/** An action on a vault needs an active one that its caller may enter. */
export function checkVaultScope(
  { id, vaultScoped }: Pick<PreparedActionDefinition, "id" | "vaultScoped">,
  { ctx, executionId }: Pick<ActionInvocationContext, "ctx" | "executionId">,
): Refusal | undefined {
  if (!vaultScoped) return undefined;
  const { activeVaultId } = ctx.environment;
  // This has to come before the look at the allowed vaults: an actor without limits would
  // otherwise pass with no vault at all.
  if (!activeVaultId) {
    return {
      error: {
        type: "vault-required",
        message: `Action '${id}' requires an active vault context`,
        actionId: id,
      },
      gate: "vault-scope",
      reason: { kind: "vault-required" },
    };
  }
  const { allowedVaults } = ctx.capabilities.data;
  // An empty list means no limit, not that nothing is allowed. Whoever builds a context must not
  // use it to shut an actor out of all vaults.
  if (allowedVaults.length === 0 || isVaultAllowed(activeVaultId, allowedVaults)) return undefined;
  const { actorId } = ctx;
  return {
    error: {
      type: "permission-denied",
      message: `Actor '${actorId}' does not have access to vault '${activeVaultId}' for action '${id}'`,
      actor: actorId,
      action: id,
    },
    gate: "vault-scope",
    reason: {
      kind: "vault-scope-violation",
      details: { actorAllowedVaults: [...allowedVaults], requestedVaultId: activeVaultId },
    },
    log: {
      level: "warn",
      message: `Vault access denied: ${id}`,
      attributes: { executionId, actorId, activeVaultId, allowedVaults },
    },
  };
}
