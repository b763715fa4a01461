import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";

interface UserContexts<Context> {
  getActiveUserContext(preferredVaultId?: string): Promise<Context>;
}

/** For those who ask from outside the window: they mean the vault that the user has open, and not the first one. */
export function actInActiveVault<Context>(contexts: UserContexts<Context>): UserContexts<Context> {
  return {
    async getActiveUserContext(preferredVaultId) {
      const vaults = findService(ServiceTokens.VaultSubsystem);
      return contexts.getActiveUserContext(
        preferredVaultId ?? (await vaults?.resolveActiveVaultId()) ?? undefined,
      );
    },
  };
}
