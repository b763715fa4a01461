import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import type { OrphanedVaultDatabase } from "../../../main/services/vault/vault-channel-config.ts";
import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";

/** A vault that lies on this computer but is on nobody's list. */
export interface FoundVault extends OrphanedVaultDatabase {
  /** What its folder says about it, if it has one. */
  readonly name: string | null;
}

export type VaultDialog =
  | { readonly kind: "create" }
  | { readonly kind: "rename" | "delete"; readonly vault: VaultInfo }
  | { readonly kind: "folder"; readonly vault: VaultInfo; readonly opens?: boolean }
  | { readonly kind: "claim"; readonly found: FoundVault }
  | { readonly kind: "rebuild"; readonly vaultId: string; readonly name?: string };

/** The dialog about a vault that is open. Commands open them from every screen. */
export const vaultDialog = new Store<VaultDialog | null>(null);

export function openVaultDialog(dialog: VaultDialog): void {
  onceFocusReturned(() => vaultDialog.set(dialog));
}
export const closeVaultDialog = (): void => vaultDialog.set(null);
