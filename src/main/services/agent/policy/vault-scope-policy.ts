import { isRecord } from "../../../../../shared/values.ts";
import type { PolicyCheckContext, PolicyCheckResult, ToolSecurityPolicy } from "./tool-security-policy.ts";

/** Keeps an agent to the vaults that it was given. */
export class VaultScopePolicy implements ToolSecurityPolicy {
  readonly id = "vault-scope";
  readonly name = "Vault Scope Access";
  readonly description = "Restricts tool data access to allowed vaults";

  async check(
    _toolId: string,
    input: unknown,
    { allowedVaults, actorType }: PolicyCheckContext,
  ): Promise<PolicyCheckResult> {
    if (!allowedVaults || actorType !== "agent") return { allowed: true };
    const vaultId = findNamedVault(input);
    if (!vaultId || allowedVaults.includes(vaultId)) return { allowed: true };
    const reason = `Agent does not have access to vault '${vaultId}'`;
    return { allowed: false, reason, policyId: this.id };
  }
}

function findNamedVault(input: unknown): string | undefined {
  if (!isRecord(input)) return undefined;
  return (
    toId(input.vaultId ?? input.vault_id) ?? (isRecord(input.scope) ? toId(input.scope.vaultId) : undefined)
  );
}

function toId(value: unknown): string | undefined {
  return typeof value === "string" && value ? value : undefined;
}
