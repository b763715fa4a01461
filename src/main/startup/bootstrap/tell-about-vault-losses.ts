/*
 * Turns the losses that the recovery returned into one warning dialog each, with advice that
 * depends on the outcome. The dialogs only inform: no answer is read from them, and nothing on
 * disk changes here.
 */
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import type { VaultLoss } from "./recover-vault-databases.ts";

/** Tells the user which vaults lost their database and what can be done, one after the other. Never fails. */
export async function tellAboutVaultLosses(losses: readonly VaultLoss[]): Promise<void> {
  try {
    for (const loss of losses) {
      // Waiting for each dialog keeps them from piling up on each other.
      await getPlatformShell().dialogs.messageBox({
        type: "warning",
        title: "Vault Database Missing",
        message: `The database of “${loss.vaultName}” was missing or empty.`,
        detail: adviseUser(loss),
      });
    }
  } catch (error) {
    // A dialog that fails also ends the loop, so the losses after it are not shown.
    bootstrapLogger.warn("[Bootstrap] The user could not be told about missing vault databases", {
      error: messageOf(error),
    });
  }
}

function adviseUser({ outcome, reason, dbPath, dataPath }: VaultLoss): string {
  if (outcome === "copied") {
    return "Kestrune has a copy from before its last update. Open the vault to put it back, or to rebuild the vault.";
  }
  if (outcome === "failed") {
    return `Kestrune could not replace it and will try again at the next start.\n${reason}`;
  }
  // Only "emptied" is left here. Both paths stand on lines of their own, so they can be copied
  // whole.
  return [
    "Kestrune made a new, empty one. What you had imported is still in the vault's folder:",
    dataPath,
    "",
    "If you have a copy of the database, quit Kestrune and put the copy in the place of this file:",
    dbPath,
    "Otherwise let Kestrune rebuild the vault from its folder: it offers that when the vault is open.",
  ].join("\n");
}
