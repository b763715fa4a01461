import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { isIncomplete } from "../../../features/import-v2/packages/has-lost-archive.ts";
import { hasOutgrownArchive } from "../../../features/import-v2/packages/owed-package.ts";
import { toLikelyName } from "../../../features/import-v2/shared/source-files/file-matches.ts";
import { findImporter, pickNewestCopies } from "./find-newest-copies.ts";
import { listFilesOfEntries } from "./list-files-of-entries.ts";
import { listOrigins, type Origin, readOrigin } from "./list-origins.ts";
import type { PrunedDatastore } from "./prune-link-inputs.ts";

/**
 * The copies of a datastore's source, older than the one from which it can be read anew, that hold nothing that the vault
 * still needs. None as long as that can't be told. To be called in a thread.
 */
export async function findSpareCopies(datastore: PrunedDatastore): Promise<readonly number[]> {
  const { datastoreDir } = datastore;
  const needed = await findNeededCopies(datastore);
  if (!needed) return [];
  const spare: number[] = [];
  let hasFolder = false;
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (sequence > Math.max(...needed)) continue;
    const copy = await readOrigin(datastore, sequence);
    if (!copy) continue;
    // Whoever chose a single file later had no pictures and the like beside it: the newest folder stays.
    const isOnlyFolder: boolean = copy.manifest.archive.type === "directory" && !hasFolder;
    hasFolder ||= isOnlyFolder;
    if (!isOnlyFolder && isOlderAndSpare(sequence, needed)) spare.unshift(sequence);
  }
  return spare;
}

/** The same for one of them, at this moment. */
export async function isSpareCopy(datastore: PrunedDatastore, sequence: number): Promise<boolean> {
  return isOlderAndSpare(sequence, await findNeededCopies(datastore));
}

const isOlderAndSpare = (sequence: number, needed: ReadonlySet<number> | undefined): boolean =>
  needed !== undefined && sequence < Math.max(...needed) && !needed.has(sequence);

/** Nothing when there may be more than those that are known. */
async function findNeededCopies(datastore: PrunedDatastore): Promise<ReadonlySet<number> | undefined> {
  const origins = await listOrigins(datastore);
  const [newest] = origins;
  if (!newest || (await isUnreliable(datastore, newest))) return undefined;
  const endsWhole = origins.at(-1)?.isWhole;
  const isEnough = endsWhole && origins.length === 1;
  const holders = isEnough ? undefined : await findHoldersOfFiles(datastore, origins);
  return holders ?? (endsWhole ? new Set(origins.map(({ sequence }) => sequence)) : undefined);
}

/** Whether the newest copy has lost something, or an interrupted import has brought what no copy holds. */
async function isUnreliable(
  { vaultDb, datastoreGuid, datastoreDir }: PrunedDatastore,
  { sequence, manifest }: Origin,
): Promise<boolean> {
  const isIncompleteCopy = await isIncomplete(eventDataDir(datastoreDir, sequence), manifest, true);
  return isIncompleteCopy || isBehind(vaultDb, datastoreGuid);
}

function isBehind(vaultDb: QueryConnection, guid: string): boolean {
  const datastore = vaultDb.get<{ id: number }>("SELECT _id AS id FROM datastore WHERE guid = ?", guid);
  return !datastore || hasOutgrownArchive(vaultDb, datastore.id);
}

/** The newest copy, and the newest of each other file from which the vault has entries. Nothing when these don't tell. */
async function findHoldersOfFiles(
  datastore: PrunedDatastore,
  origins: readonly Origin[],
): Promise<ReadonlySet<number> | undefined> {
  if (origins.some(({ isDamaged }) => isDamaged) || !findImporter(datastore)?.isInParts) return undefined;
  const files = listFilesOfEntries(datastore);
  const likelyNames = new Set([...files].map((name) => name && toLikelyName(name)));
  if (files.has(null) || likelyNames.size < files.size) return undefined;
  const { copies, earlier, lost, isPartial } = await pickNewestCopies(datastore, origins);
  if (lost.length > 0 || isPartial) return undefined;
  return new Set([origins[0]!.sequence, ...[...copies, ...earlier].map(({ sequence }) => sequence)]);
}
