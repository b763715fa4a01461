import { classifyScheduledImportTaskBinding as classify } from "../../../features/import-v2/orchestration/schedules/classify-scheduled-import-task.ts";

/** Without an id, no vault has the datastore, unless it is in one that can't be read now. */
export type ExportedVault =
  { readonly vaultId: string } | { readonly vaultId?: undefined; readonly canBeElsewhere: boolean };

/** Finds the vault that has the datastore. */
export async function findExportedVault(
  datastoreGuid: string,
  vaultIds: readonly string[],
): Promise<ExportedVault> {
  let canBeElsewhere = false;
  for (const vaultId of vaultIds) {
    const binding = await classify({ actionInput: { vaultId, datastoreId: datastoreGuid } });
    if (binding.disposition !== "register") continue;
    if (binding.warning === undefined) return { vaultId };
    canBeElsewhere = true;
  }
  return { canBeElsewhere };
}
