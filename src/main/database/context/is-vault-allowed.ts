/** Whether an actor's list of allowed vaults holds this one; "*" allows every vault. */
export function isVaultAllowed(vaultId: string, allowedVaults: readonly string[]): boolean {
  return allowedVaults.includes("*") || allowedVaults.includes(vaultId);
}
