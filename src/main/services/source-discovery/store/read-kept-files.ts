import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { runPackageTask } from "../../../features/import-v2/orchestration/run-package-task.ts";
import { eventDataDir } from "../../../features/import-v2/packages/event-folders.ts";
import type { KeptFile } from "./discovery-rows.ts";

/** The copies that a vault has of the files that a datastore was made of. */
export async function readKeptFiles(
  { path, databasePath: vaultDbPath }: Pick<UserVault, "path" | "databasePath">,
  datastoreGuid: string,
): Promise<readonly KeptFile[]> {
  const datastoreDir = join(path, "datastores", datastoreGuid);
  const counting = await runPackageTask("locateCountingCopies", { vaultDbPath, datastoreGuid, datastoreDir });
  const files: KeptFile[] = [];
  for (const copy of counting?.copies ?? []) {
    const copyPath = join(eventDataDir(datastoreDir, copy.sequence), copy.name);
    const stats = await stat(copyPath).catch(() => undefined);
    if (stats?.isFile()) files.push({ path: copyPath, sizeBytes: stats.size });
  }
  return files;
}
