/*
 * Sends changes to vaults to the main process and keeps the cached lists in step. Creating,
 * renaming, moving and claiming share one path through `change`, which yields the changed vault or
 * throws an explained error. Deleting stands apart and leaves the lists to its caller.
 */
import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import type {
  ClaimVaultRequest,
  CreateVaultRequest,
  DeleteVaultRequest,
  UpdateVaultPathRequest,
  VaultChange,
} from "../../../main/services/vault/vault-channel-config.ts";
import { ask, askForOutcome } from "../bridge/ask.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { explainRefusal } from "./explain-refusal.ts";
import type { VaultChoice } from "./vault-fields.tsx";

export function createVault(userId: string, { name, folder }: VaultChoice): Promise<VaultInfo> {
  // Without a folder the spread adds nothing, so the request has no dataPath key at all.
  const request: CreateVaultRequest = { userId, name: name.trim(), ...(folder && { dataPath: folder }) };
  return change(askForOutcome(VaultIpcChannel.CREATE_VAULT, request));
}

export const renameVault = (request: { vaultId: string; newName: string }) =>
  change(askForOutcome(VaultIpcChannel.RENAME_VAULT, request));

/** Moves no file. */
export const setVaultFolder = (request: UpdateVaultPathRequest) =>
  change(askForOutcome(VaultIpcChannel.UPDATE_VAULT_PATH, request));

/** Puts a vault on the user's list that is on none. */
export const claimVault = (request: ClaimVaultRequest) =>
  change(askForOutcome(VaultIpcChannel.CLAIM_ORPHANED, request));

/**
 * Doesn't refetch: hideVault and refetchVaults are separate steps.
 */
export const deleteVault = (request: DeleteVaultRequest) => ask(VaultIpcChannel.DELETE_VAULT, request);

export const refetchVaults = () => queryClient.invalidateQueries({ queryKey: [QueryFamily.VAULTS] });

/** Takes a deleted vault off the list at once. */
export const hideVault = (vaultId: string) =>
  queryClient.setQueriesData<VaultInfo[]>({ queryKey: [QueryFamily.VAULTS, "of-user"] }, (vaults) =>
    vaults?.filter(({ id }) => id !== vaultId),
  );

/**
 * A missing vault is what counts as a refusal, whether or not an error came along. The refetch is
 * awaited so that lists on screen are renewed before the caller goes on, for instance to close its
 * dialog.
 */
async function change(asked: Promise<VaultChange>): Promise<VaultInfo> {
  const { vault, error = "Kestrune did not say why." } = await asked;
  if (!vault) throw new Error(explainRefusal(error));
  await refetchVaults();
  return vault;
}
