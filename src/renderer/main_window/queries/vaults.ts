import { queryOptions, useQuery, useSuspenseQuery } from "@tanstack/react-query";
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import { ask } from "../bridge/ask.ts";
import { accountQuery } from "./account.ts";
import { queryClient } from "./query-client.ts";
import { QueryFamily } from "./query-family.ts";

export const activeVaultQuery = queryOptions({
  queryKey: [QueryFamily.VAULTS, "active"],
  queryFn: () => ask(VaultIpcChannel.GET_ACTIVE_VAULT),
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
  useQuery({ queryKey: [QueryFamily.VAULTS, "of-user", userId], queryFn: () => fetchVaults(userId) });

/** Of all on the user's list. */
export async function listVaultIds(): Promise<readonly string[]> {
  const { user } = await queryClient.ensureQueryData(accountQuery);
  return (await fetchVaults(user.id)).map(({ id }) => id);
}

/** Also of those that were taken off the list, whose entries are still there. */
export async function listVaultIdsOnDisk(): Promise<readonly string[]> {
  const { user } = await queryClient.ensureQueryData(accountQuery);
  // First: one that is taken off the list meanwhile must not be missing in both answers.
  const listed = await listVaultIds();
  const { orphanedVaults } = await ask(VaultIpcChannel.SCAN_ORPHANED, { userId: user.id });
  return [...listed, ...orphanedVaults.map(({ vaultId }) => vaultId)];
}

const fetchVaults = async (userId: string) => (await ask(VaultIpcChannel.GET_USER_VAULTS, { userId })).vaults;
