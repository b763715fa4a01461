import { stripVaultPrefix } from "../../database/vault-names.ts";

/** Whether an address that names a vault means this one. */
export function namesVault(named: string, vaultId: string): boolean {
  const [one, other] = [named, vaultId].map((id) => stripVaultPrefix(id.toLowerCase()));
  return one === other;
}
