import { forgetRemembered } from "../bridge/remembered-per-vault.ts";
import { writeLog } from "../bridge/write-log.ts";
import { forgetExports } from "../exports/export-runs.ts";
import { forgetRuns } from "../imports/import-runs.ts";
import { listVaultIds } from "../queries/vaults.ts";
import { forgetAddresses } from "../routing/kept-addresses.ts";

/** The first screen has all it needs by then. */
const AFTER_START_MS = 5000;

/** What the window remembers of a vault goes with it: searched words, and the names of what was imported and exported. */
export function forgetVaults(isGone: (vaultId: string) => boolean): void {
  const isOfGone = ({ vaultId }: { readonly vaultId: string }) => isGone(vaultId);
  forgetAddresses(isOfGone);
  forgetRuns(isOfGone);
  forgetExports(isOfGone);
  forgetRemembered(isGone);
}

/** The window hears of no deletion but its own: an assistant may have deleted a vault, or an interrupted deletion ended. */
export function forgetLostVaults(): void {
  setTimeout(async () => {
    try {
      const vaultIds = await listVaultIds();
      forgetVaults((vaultId) => !vaultIds.includes(vaultId));
    } catch (error) {
      writeLog("warn", "Something may still be remembered of vaults that are gone", { error });
    }
  }, AFTER_START_MS);
}
