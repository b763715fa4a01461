import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { remembered } from "../bridge/remembered.ts";

type RemovedVault = Pick<VaultInfo, "name" | "dataPath">;

/** What vaults were called and where their files are, by id: their databases don't tell it. */
const removedVaults = remembered<Readonly<Record<string, RemovedVault>>>("removed-vaults", {});

export const rememberVault = ({ id, name, dataPath }: VaultInfo): void =>
  removedVaults.set((vaults) => ({ ...vaults, [id]: { name, dataPath } }));

/** Once nothing is left of them. */
export function forgetRemovedVaults(isGone: (vaultId: string) => boolean): void {
  const kept = Object.entries(removedVaults.value).filter(([vaultId]) => !isGone(vaultId));
  if (kept.length < Object.keys(removedVaults.value).length) removedVaults.set(Object.fromEntries(kept));
}

export const recallVault = (id: string): RemovedVault | undefined => removedVaults.value[id];
