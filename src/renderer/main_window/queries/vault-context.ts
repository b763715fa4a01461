import { createContext, use } from "react";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";

export const VaultContext = createContext<VaultInfo | null>(null);

/** The active vault. Screens are only shown while there is one. */
export function useVault(): VaultInfo {
  const vault = use(VaultContext);
  if (!vault) throw new Error("No vault is active");
  return vault;
}
