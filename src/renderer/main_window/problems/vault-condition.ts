import { useQuery } from "@tanstack/react-query";
import { VaultRepairIpcChannel } from "../../../../shared/channels/vault-repair.ts";
import type {
  RebuildableVault,
  VaultCondition,
} from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { activeVaultQuery } from "../queries/vaults.ts";
import { activate } from "../vaults/switch-vault.ts";

const UPGRADE_WATCHED_EVERY_MS = 2000;

/** Whether the vault's database is sound. With a large vault, the answer takes seconds. */
export const useVaultCondition = (vaultId: string) =>
  useQuery({
    queryKey: [QueryFamily.VAULTS, "condition", vaultId],
    queryFn: () => ask(VaultRepairIpcChannel.EXAMINE, { vaultId }),
    refetchInterval: ({ state: { data } }) => data && isBeingUpgraded(data) && UPGRADE_WATCHED_EVERY_MS,
  });

export const isBeingUpgraded = ({ state, obstacle }: VaultCondition): boolean =>
  state === "outdated" && obstacle === undefined;

/** What could be rebuilt from the vault's folder. */
export const useRebuildableVault = (vaultId: string) =>
  useQuery({
    queryKey: [QueryFamily.VAULTS, "rebuildable", vaultId],
    queryFn: () => ask(VaultRepairIpcChannel.LIST_REBUILDABLE, { vaultId }),
  });

/** Where the database is sound, only for what it lacks. */
export const canRebuild = (
  { state }: VaultCondition,
  { missingCount, sources, records }: RebuildableVault,
): boolean =>
  missingCount > 0 ||
  ((state === "damaged" || state === "outdated") &&
    (sources.length > 0 || records?.some(({ count }) => count) === true));

/** Says whether Kestrune restarts with the copy: the user may not want that now. */
export async function putBackupBack(vaultId: string): Promise<boolean> {
  const { keptPath } = await ask(VaultRepairIpcChannel.PUT_BACKUP_BACK, { vaultId });
  return keptPath !== undefined;
}

/** Tries again to bring the vault to this version, and says whether its database can be used now. */
export async function upgradeVault(vaultId: string): Promise<boolean> {
  const { state } = await ask(VaultRepairIpcChannel.UPGRADE, { vaultId });
  const isUsable = state !== "outdated" && state !== "damaged";
  const active = queryClient.getQueryData(activeVaultQuery.queryKey)?.vault;
  // What goes on by itself in the open vault begins when it is opened.
  if (isUsable && active?.id === vaultId) await activate(active);
  await queryClient.invalidateQueries();
  return isUsable;
}

/** Whether a request failed because its vault is of an older version. */
export const isOfClosedVault = (error: unknown): boolean =>
  error instanceof Error && error.message.includes("so it stays closed");

const UNUSABLE_VAULT =
  /\b(vault-[0-9a-f-]+)\.db\b.*(?:file is damaged|disk image is malformed|so it stays closed)/is;

/** The vault whose database can't be used, by the message of a failure. */
export const findUnusableVault = (message: string): string | undefined => UNUSABLE_VAULT.exec(message)?.[1];
