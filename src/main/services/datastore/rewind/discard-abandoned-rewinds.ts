import { readFile, rm, rmdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { listFolder } from "../../../features/import-v2/packages/event-folders.ts";
import { listOwedRewindEntries } from "./owed-ledger.ts";
import { listRewindCommitMarkerFiles, REWIND_COMMIT_PREFIX } from "./rewind-journal.ts";
import { removeRewindSidecar, SIDECAR_PATH } from "./rewind-sidecar.ts";
import { type DatastoreLocation, datastoreDirOf } from "./rewind-task.ts";

/**
 * Removes what rewinds have left that were killed before they changed anything. To be called when none is at work and
 * the interrupted ones are settled.
 */
export async function discardAbandonedRewinds(
  location: DatastoreLocation,
  vault: QueryConnection,
): Promise<void> {
  const datastoreDir = datastoreDirOf(location);
  // Whoever can read the journal later may need them: the package can be the only one of the blocks in the vault.
  if ((await listRewindCommitMarkerFiles(datastoreDir)).length > 0) return;
  const stagingDir = join(location.vaultPath, ".import-staging", basename(datastoreDir));
  for (const name of await listFolder(stagingDir)) {
    const metadata = await readFile(join(stagingDir, name, "metadata.json"), "utf8").catch(() => undefined);
    if (parseRecord(metadata)?.datasourceName !== "rewind") continue;
    await rm(join(stagingDir, name), { recursive: true, force: true });
  }
  await rmdir(stagingDir).catch(() => {});

  const sql = "SELECT _id FROM datastore WHERE guid = ?";
  const datastore = vault.get<{ _id: number }>(sql, location.datastoreGuid);
  const owed = datastore ? listOwedRewindEntries(vault.raw, datastore._id) : [];
  const needed = new Set(owed.map(({ reaugmentTempDbPath }) => basename(reaugmentTempDbPath)));
  for (const name of await listFolder(datastoreDir)) {
    // By now these are only drafts, from processes that were killed while they wrote.
    if (name.startsWith(REWIND_COMMIT_PREFIX)) await rm(join(datastoreDir, name), { force: true });
    if (SIDECAR_PATH.test(name) && !needed.has(name)) await removeRewindSidecar(join(datastoreDir, name));
  }
}
