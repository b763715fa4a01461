import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import type { OrphanedVaultDatabase } from "../../../main/services/vault/vault-channel-config.ts";
import { Store } from "../bridge/store.ts";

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

// A menu and the palette give the focus back just after their command has run. Only then can a dialog keep it.
const FOCUS_RETURNS_MS = 20;

export function openVaultDialog(dialog: VaultDialog): void {
  setTimeout(() => vaultDialog.set(dialog), FOCUS_RETURNS_MS);
}
export const closeVaultDialog = (): void => vaultDialog.set(null);
