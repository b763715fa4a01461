import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { isIncomplete } from "../../../features/import-v2/packages/has-lost-archive.ts";
import { hasOutgrownArchive } from "../../../features/import-v2/packages/owed-package.ts";
import { findCountingCopies } from "./find-counting-copies.ts";
import { readKeptManifest } from "./list-imports-behind.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/**
 * The copies of a datastore's source that only earlier states need. None as long as one is missing that counts, or somebody
 * may still bring what no copy holds. To be called in a thread.
 */
export async function findSpareCopies(datastore: PrunedDatastore): Promise<readonly number[]> {
  const { datastoreDir } = datastore;
  const needed = await findNeededCopies(datastore);
  if (!needed) return [];
  const spare: number[] = [];
  let hasFolder = false;
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (sequence > Math.max(...needed)) continue;
    const manifest = await readKeptManifest(datastoreDir, sequence);
    if (!manifest) continue;
    // Whoever chose a single file later had no pictures and the like beside it: the newest folder stays.
    const isOnlyFolder: boolean = manifest.archive.type === "directory" && !hasFolder;
    hasFolder ||= isOnlyFolder;
    if (!isOnlyFolder && !needed.has(sequence)) spare.unshift(sequence);
  }
  return spare;
}

/** The same for one of them, at this moment. */
export async function isSpareCopy(datastore: PrunedDatastore, sequence: number): Promise<boolean> {
  const needed = await findNeededCopies(datastore);
  return needed !== undefined && sequence < Math.max(...needed) && !needed.has(sequence);
}

/** Nothing when there may be more than those that are there. */
async function findNeededCopies(datastore: PrunedDatastore): Promise<ReadonlySet<number> | undefined> {
  const { datastoreDir, datastoreGuid, vaultDb } = datastore;
  const found = await findCountingCopies(datastore);
  if (
    !found ||
    found.lastGone !== undefined ||
    found.copies.length === 0 ||
    isBehind(vaultDb, datastoreGuid)
  ) {
    return undefined;
  }
  const needed = new Set(found.copies.map(({ sequence }) => sequence));
  for (const sequence of needed) {
    const manifest = await readKeptManifest(datastoreDir, sequence);
    if (!manifest || (await isIncomplete(eventDataDir(datastoreDir, sequence), manifest, true))) {
      return undefined;
    }
  }
  return needed;
}

/** Whether an interrupted import has brought what no copy holds. */
function isBehind(vaultDb: QueryConnection, guid: string): boolean {
  const datastore = vaultDb.get<{ id: number }>("SELECT _id AS id FROM datastore WHERE guid = ?", guid);
  return !datastore || hasOutgrownArchive(vaultDb, datastore.id);
}
