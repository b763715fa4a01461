import { useQuery } from "@tanstack/react-query";
import { VaultRepairIpcChannel } from "../../../../shared/channels/vault-repair.ts";
import type {
  RebuildableVault,
  VaultCondition,
} from "../../../main/services/vault-repair/vault-repair-channel-config.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";

/** Whether the vault's database is sound. With a large vault, the answer takes seconds. */
export const useVaultCondition = (vaultId: string) =>
  useQuery({
    queryKey: [QueryFamily.VAULTS, "condition", vaultId],
    queryFn: () => ask<VaultCondition>(VaultRepairIpcChannel.EXAMINE, { vaultId }),
  });

/** What could be rebuilt from the vault's folder. */
export const useRebuildableVault = (vaultId: string) =>
  useQuery({
    queryKey: [QueryFamily.VAULTS, "rebuildable", vaultId],
    queryFn: () => ask<RebuildableVault>(VaultRepairIpcChannel.LIST_REBUILDABLE, { vaultId }),
  });

export const putBackupBack = (vaultId: string) => ask(VaultRepairIpcChannel.PUT_BACKUP_BACK, { vaultId });

const DAMAGED_VAULT = /\b(vault-[0-9a-f-]+)\.db\b.*(?:file is damaged|disk image is malformed)/is;

/** The vault whose database a failure's message calls damaged. */
export const findDamagedVault = (message: string): string | undefined => DAMAGED_VAULT.exec(message)?.[1];
