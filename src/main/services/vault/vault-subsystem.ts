import type { VaultService } from "../../filesystem/vaults/vault-service.ts";

/** What others need of the subsystem that keeps the user's vaults. */
export interface VaultSubsystem {
  getVaultService(): VaultService;
}
