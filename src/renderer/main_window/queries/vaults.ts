import { queryOptions, useQuery, useSuspenseQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "./query-client.ts";
import { QueryFamily } from "./query-family.ts";

export const activeVaultQuery = queryOptions({
  queryKey: [QueryFamily.VAULTS, "active"],
  queryFn: () => ask<{ vault: VaultInfo | null }>(VaultIpcChannel.GET_ACTIVE_VAULT),
});

/** The vault whose content the window shows, if there is one. */
export const useActiveVault = (): VaultInfo | null => useSuspenseQuery(activeVaultQuery).data.vault;

/** For what is done outside of components. */
export function activeVaultId(): string {
  const vault = queryClient.getQueryData(activeVaultQuery.queryKey)?.vault;
  if (!vault) throw new Error("No vault is open");
  return vault.id;
}

export const useVaults = (userId: string) =>
  useQuery({
    queryKey: [QueryFamily.VAULTS, "of-user", userId],
    queryFn: async () =>
      (await ask<{ vaults: VaultInfo[] }>(VaultIpcChannel.GET_USER_VAULTS, { userId })).vaults,
  });
