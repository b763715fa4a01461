import { isVaultAllowed } from "../../database/context/is-vault-allowed.ts";
import type { ActionInvocationContext } from "./action-definition.ts";

export type VaultAccessDecision =
  | { readonly allowed: true }
  | { readonly allowed: false; readonly reason: "no-active-vault" | "vault-not-authorized" };

/** Keeps callers to their active vault, unless every vault is open to them. */
export function checkActionVaultAccess(
  vaultId: string | undefined,
  { ctx }: Pick<ActionInvocationContext, "ctx">,
): VaultAccessDecision {
  const { activeVaultId } = ctx.environment;
  if (!activeVaultId) return { allowed: false, reason: "no-active-vault" };
  const { allowedVaults } = ctx.capabilities.data;
  if (allowedVaults.includes("*")) return { allowed: true };
  const target = vaultId ?? activeVaultId;
  const isAuthorized = allowedVaults.length === 0 || isVaultAllowed(target, allowedVaults);
  return target === activeVaultId && isAuthorized
    ? { allowed: true }
    : { allowed: false, reason: "vault-not-authorized" };
}
