import { isVaultAllowed } from "../../database/context/is-vault-allowed.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import type { ShellActionErrorCode } from "./shell-action-error.ts";
import type { ShellTarget } from "./shell-target.ts";

export type GuardedTarget =
  | { readonly target: ShellTarget }
  | { readonly refusal: { readonly code: ShellActionErrorCode; readonly message: string } };

export const REFUSAL_TO_OUTSIDERS = "the target is not available to this caller";

/** Gives a target without a vault the active one, and keeps callers out of vaults that are closed to them. */
export function guardTargetVault(
  target: ShellTarget,
  { ctx, surface }: ActionInvocationContext,
): GuardedTarget {
  if (target.type === "physical") return { target };
  const refuse = (code: ShellActionErrorCode, message: string) => ({
    refusal: { code, message: surface === "mcp" ? REFUSAL_TO_OUTSIDERS : message },
  });

  const { activeVaultId } = ctx.environment;
  const vaultId = target.vaultId || activeVaultId;
  if (!vaultId) return refuse("no-vault-context", "no active vault context to inject");
  if (isVaultAllowed(vaultId, ctx.capabilities.data.allowedVaults)) return { target: { ...target, vaultId } };
  const subject = target.vaultId
    ? `cross-vault denied: target.vaultId '${vaultId}'`
    : `active vault '${vaultId}'`;
  return refuse("cross-vault-denied", `${subject} is not in allowedVaults`);
}
