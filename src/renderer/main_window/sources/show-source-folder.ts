/*
 * Opens the folder of a source by asking for a virtual target, made of the active vault and the
 * source's GUID, so no path on disk is needed here.
 */
import { ShellIpcChannel } from "../../../../shared/channels/shell.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainMissing } from "../problems/explain-missing.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { activeVaultId } from "../queries/vaults.ts";

/** The folder in which the vault keeps what was imported. */
export async function showSourceFolder({ guid: datastoreGuid }: Pick<UiDatastore, "guid">): Promise<void> {
  try {
    await ask(ShellIpcChannel.OPEN_FOLDER, {
      target: { type: "virtual", vaultId: activeVaultId(), datastoreGuid },
    });
  } catch (error) {
    // A missing folder gets its own explanation; other failures get the general sentence. Callers
    // never see a rejection.
    notify("error", explainMissing(error) ?? `The folder could not be opened. ${explainBriefly(error)}`);
  }
}
