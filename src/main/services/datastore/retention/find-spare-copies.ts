import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findNewestArchivedEvent } from "../../../features/import-v2/orchestration/reprocess/find-newest-archived-event.ts";
import { parseEventSequenceFromPackagePath } from "../../../features/import-v2/orchestration/reprocess/resolve-reprocess-source.ts";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { isIncomplete } from "../../../features/import-v2/packages/has-lost-archive.ts";
import { findReconstructableTip } from "../../../features/import-v2/packages/history/find-reconstructable-tip.ts";
import { hasOutgrownArchive } from "../../../features/import-v2/packages/owed-package.ts";
import { namesInArchive } from "../../../features/import-v2/packages/source-manifest.ts";
import { toPlainName } from "../../../features/import-v2/shared/to-plain-name.ts";
import { isUndoneBy, traceReturns } from "../rewind/trace-returns.ts";
import { listFilesOfEntries, readArchivedManifest } from "./find-sole-copies.ts";
import { mayBePartlyUnread } from "./may-be-partly-unread.ts";
import { listRewinds, type PrunedDatastore } from "./prune-link-inputs.ts";

/** A copy of the source from which entries of the present state may have come. */
interface Origin {
  readonly sequence: number;
  readonly names: readonly string[];
  /** Whether the vault had nothing of the source that was not in it. */
  readonly isWhole: boolean;
  /** Whether it could be read only in part. */
  readonly isDamaged: boolean;
}

const MetadataSchema = z.object({
  dataArchivePruned: z.unknown().optional(),
  statistics: z
    .object({ missingParts: z.unknown().optional(), isPartlyUnread: z.boolean().optional() })
    .optional(),
});

// A rebuilt vault knows of one import before the next one: that whose package brought the datastore back.
const FIND_IMPORT_BEFORE = `
  SELECT max(sequence) AS sequence FROM (
    SELECT coalesce(event_sequence, iif(json_valid(metadata), metadata ->> '$.rebuiltFrom', NULL)) AS sequence
    FROM event_import WHERE datastore_guid = $guid
    UNION ALL
    SELECT max(event_sequence) FROM event_update WHERE datastore_guid = $guid AND event_sequence < $before
  ) WHERE sequence < $before`;

/** As the archive has renamed it to keep it apart from another one. */
const TOLD_APART = /-[0-9a-f]{8}(?=(?:\.[^.]*)?$)/;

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
    const manifest = await readArchivedManifest(datastoreDir, sequence);
    if (!manifest) continue;
    // Whoever chose a single file later had no pictures and the like beside it: the newest folder stays.
    const isOnlyFolder: boolean = manifest.archive.type === "directory" && !hasFolder;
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
  if (!origins) return undefined;
  const endsWhole = origins.at(-1)?.isWhole;
  const isEnough = endsWhole && origins.length === 1;
  const holders = isEnough ? undefined : pickHoldersOfFiles(origins, datastore);
  return holders ?? (endsWhole ? new Set(origins.map(({ sequence }) => sequence)) : undefined);
}

/** From the newest copy back to the last one that was whole. Nothing when the newest can't be relied on. */
async function listOrigins(datastore: PrunedDatastore): Promise<readonly Origin[] | undefined> {
  const { vaultDb, datastoreGuid, datastoreDir } = datastore;
  const { eventPackagePath = "" } = findNewestArchivedEvent(vaultDb, datastoreGuid) ?? {};
  const newest = parseEventSequenceFromPackagePath(eventPackagePath);
  if (newest === undefined || isBehind(vaultDb, datastoreGuid)) return undefined;
  const manifest = await readArchivedManifest(datastoreDir, newest);
  if (!manifest || (await isIncomplete(eventDataDir(datastoreDir, newest), manifest, true))) return undefined;
  const origins: Origin[] = [];
  for (const sequence of listImportsOfPresent(datastore, newest)) {
    const origin = await readOrigin(datastoreDir, sequence);
    if (origin) origins.push(origin);
    if (origin?.isWhole) break;
  }
  return origins[0]?.sequence === newest ? origins : undefined;
}

/** Whether an interrupted import has brought what no copy holds. */
function isBehind(vaultDb: QueryConnection, guid: string): boolean {
  const datastore = vaultDb.get<{ id: number }>("SELECT _id AS id FROM datastore WHERE guid = ?", guid);
  return !datastore || hasOutgrownArchive(vaultDb, datastore.id);
}

/** From this one back. What a rewind has undone is left out. */
function* listImportsOfPresent(
  { vaultDb, datastoreGuid: guid }: PrunedDatastore,
  newest: number,
): Iterable<number> {
  const returns = traceReturns(listRewinds(vaultDb, guid), findReconstructableTip(vaultDb, guid) ?? 0);
  for (let sequence: number | null = newest; sequence !== null; ) {
    if (!returns.some(isUndoneBy(sequence))) yield sequence;
    const before: number = sequence;
    sequence = vaultDb.get<{ sequence: number | null }>(FIND_IMPORT_BEFORE, { guid, before })!.sequence;
  }
}

/** Nothing without a copy, or when that was given up. */
async function readOrigin(datastoreDir: string, sequence: number): Promise<Origin | undefined> {
  const manifest = await readArchivedManifest(datastoreDir, sequence);
  const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => null);
  const { data } = MetadataSchema.safeParse(metadata);
  if (!manifest || !data || data.dataArchivePruned !== undefined) return undefined;
  const { missingParts } = data.statistics ?? {};
  const isPartlyUnread = data.statistics?.isPartlyUnread ?? (await mayBePartlyUnread(datastoreDir, sequence));
  const isDamaged = isPartlyUnread || manifest.archive.directory?.isPartial === true;
  const isWhole = missingParts === undefined && !isDamaged;
  return { sequence, names: namesInArchive(manifest.archive), isWhole, isDamaged };
}

/** The newest copy, and the newest of each other file from which the vault has entries. Nothing when these don't tell. */
function pickHoldersOfFiles(
  origins: readonly Origin[],
  datastore: PrunedDatastore,
): ReadonlySet<number> | undefined {
  if (origins.some(({ isDamaged }) => isDamaged)) return undefined;
  const files = listFilesOfEntries(datastore);
  const plainNames = new Set([...files].map((name) => name && toPlainName(name).replace(TOLD_APART, "")));
  if (files.has(null) || plainNames.size < files.size) return undefined;
  const holders = new Set([origins[0]!.sequence]);
  for (const { sequence, names } of origins) {
    for (const name of names) if (files.delete(name)) holders.add(sequence);
  }
  return files.size === 0 ? holders : undefined;
}
