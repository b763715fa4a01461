import { VaultIpcChannel } from "../../../../shared/channels/vault.ts";
import type { VaultInfo } from "../../../main/filesystem/vaults/vault-service.ts";
import type { VaultActivation } from "../../../main/services/vault/vault-channel-config.ts";
import { ask, askForOutcome } from "../bridge/ask.ts";
import { Store } from "../bridge/store.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { leaveVault } from "../routing/places.ts";

export type SwitchFailure = NonNullable<VaultActivation["error"]> | "unknown";

interface SwitchProblem {
  readonly vault: VaultInfo;
  readonly failure: SwitchFailure;
  readonly message: string;
}

/** The vault that is being opened. */
export const openingVault = new Store<VaultInfo | null>(null);

/** Why a vault could not be opened. */
export const switchProblem = new Store<SwitchProblem | null>(null);

export const forgetSwitchProblem = (): void => switchProblem.set(null);

/** Opens another vault in the window, and says whether it did. What prevents it is told in a dialog. */
export async function switchVault(to: VaultInfo): Promise<boolean> {
  if (openingVault.value) return false;
  forgetSwitchProblem();
  openingVault.set(to);
  const vault = await activate(to);
  if (!vault) {
    openingVault.set(null);
    return false;
  }
  leaveVault();
  await queryClient.cancelQueries({ queryKey: [QueryFamily.VAULTS] });
  queryClient.setQueryData([QueryFamily.VAULTS, "active"], { vault });
  openingVault.set(null);
  void queryClient.invalidateQueries({ queryKey: [QueryFamily.VAULTS] });
  // Its database or its folder may have been missing until now.
  void queryClient.refetchQueries({
    queryKey: [QueryFamily.CONTENT, vault.id],
    predicate: ({ state }) => state.status === "error",
  });
  return true;
}

/** The start opens the last vault without its folder, which may be on a drive that isn't connected, or locked. */
export async function checkVaultFolder(vault: VaultInfo): Promise<void> {
  const { isFolderThere } = await ask(VaultIpcChannel.GET_VAULT_INFO, { vaultId: vault.id });
  if (isFolderThere !== false || openingVault.value || switchProblem.value) return;
  switchProblem.set({ vault, failure: "unavailable", message: "" });
}

/** Has the main part open a vault, be it once more. What prevents it is told in a dialog. */
export async function activate(to: VaultInfo): Promise<VaultInfo | undefined> {
  const { success, vault, error, details } = await askToActivate(to);
  if (success && vault) return vault;
  switchProblem.set({ vault: to, failure: error ?? "unknown", message: details?.message ?? "" });
  return undefined;
}

async function askToActivate({ id: vaultId }: VaultInfo): Promise<VaultActivation> {
  try {
    return await askForOutcome(VaultIpcChannel.SET_ACTIVE_VAULT, { vaultId });
  } catch (error) {
    return { success: false, details: { message: error instanceof Error ? error.message : String(error) } };
  }
}
