import { VaultEventType, VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import { bridge } from "../bridge/bridge.ts";
import { forgetRemembered } from "../bridge/remembered-per-vault.ts";
import type { PushedEvent } from "../bridge/use-pushed.ts";
import { writeLog } from "../bridge/write-log.ts";
import { forgetExports } from "../exports/export-runs.ts";
import { forgetRuns } from "../imports/import-runs.ts";
import { listVaultIds, listVaultIdsOnDisk } from "../queries/vaults.ts";
import { forgetAddresses } from "../routing/kept-addresses.ts";
import { forgetRemovedVaults } from "./removed-vaults.ts";

/** The first screen has all it needs by then. */
const AFTER_START_MS = 5000;

/** What the window remembers of vaults goes with them, whoever deletes them, also while no window is open. */
export function followLostVaults(): void {
  bridge.on<PushedEvent>(VaultRendererChannel.VAULT_UPDATES, ({ type }) => {
    if (type === VaultEventType.VAULT_DELETED) void forgetLostVaults();
  });
  setTimeout(() => void forgetLostVaults(), AFTER_START_MS);
}

export async function forgetLostVaults(): Promise<void> {
  try {
    const listed = await listVaultIds();
    forgetVaults((vaultId) => !listed.includes(vaultId));
    const onDisk = await listVaultIdsOnDisk();
    forgetRemovedVaults((vaultId) => !onDisk.includes(vaultId));
  } catch (error) {
    writeLog("warn", "Something may still be remembered of vaults that are gone", { error });
  }
}

/** Searched words, and the names of what was imported and exported. */
function forgetVaults(isGone: (vaultId: string) => boolean): void {
  const isOfGone = ({ vaultId }: { readonly vaultId: string }) => isGone(vaultId);
  forgetAddresses(isOfGone);
  forgetRuns(isOfGone);
  forgetExports(isOfGone);
  forgetRemembered(isGone);
}
