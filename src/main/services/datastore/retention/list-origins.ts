import { readdir } from "node:fs/promises";
import { join, posix, relative, sep } from "node:path";
import { z } from "zod";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findNewestArchivedEvent } from "../../../features/import-v2/orchestration/reprocess/find-newest-archived-event.ts";
import {
  parseArchivedManifest,
  readManifestText,
} from "../../../features/import-v2/orchestration/reprocess/read-archived-manifest.ts";
import { parseEventSequenceFromPackagePath } from "../../../features/import-v2/orchestration/reprocess/resolve-reprocess-source.ts";
import { readEventMetadata } from "../../../features/import-v2/packages/data-archive-marker.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { findReconstructableTip } from "../../../features/import-v2/packages/history/find-reconstructable-tip.ts";
import { REWIND_PACKAGE } from "../../../features/import-v2/packages/history/former-events.ts";
import { namesInArchive, type SourceManifest } from "../../../features/import-v2/packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { normalizeSourceUri } from "../normalize-source-uri.ts";
import { isUndoneBy, traceReturns } from "../rewind/trace-returns.ts";
import { mayBePartlyUnread } from "./may-be-partly-unread.ts";
import { listRewinds, type PrunedDatastore } from "./prune-link-inputs.ts";

/** A copy of the source from which entries of the present state may have come. */
export interface Origin {
  readonly sequence: number;
  readonly manifest: SourceManifest;
  /** Where a folder that was chosen lies in the one of the source: "" for that itself. */
  readonly place: string;
  /** Where a folder was chosen that doesn't lie in that one. The source may have moved since, or it was another folder. */
  readonly elsewhere?: string;
  /** Whether the vault had nothing of the source that was not in it. */
  readonly isWhole: boolean;
  /** Whether it could be read only in part. */
  readonly isDamaged: boolean;
  /** Whether it was to remove nothing and to turn nothing back. */
  readonly keepsAll?: boolean;
  /** Whether its files may have been read again since without leaving a copy. */
  readonly isOutdated?: boolean;
  /** Whether it is from before the vault was rebuilt: nobody knows any more where a folder was chosen. */
  readonly isFormer?: boolean;
}

const MetadataSchema = z.object({
  dataArchivePruned: z.unknown().optional(),
  statistics: z
    .object({
      missingParts: z.unknown().optional(),
      isPartlyUnread: z.boolean().optional(),
      keepsAll: z.boolean().optional(),
    })
    .optional(),
});

// A rebuilt vault knows of one import before the next one: that whose package brought the datastore back. Its folder tells
// of the others.
const FIND_IMPORT_BEFORE = `
  SELECT max(sequence) AS sequence FROM (
    SELECT coalesce(event_sequence, iif(json_valid(metadata), metadata ->> '$.rebuiltFrom', NULL)) AS sequence
    FROM event_import WHERE datastore_guid = $guid
    UNION ALL
    SELECT max(event_sequence) FROM event_update WHERE datastore_guid = $guid AND event_sequence < $before
  ) WHERE sequence < $before`;

const FIND_REBUILT = `
  SELECT max(metadata ->> '$.rebuiltFrom') AS sequence FROM event_import
  WHERE datastore_guid = ? AND json_valid(metadata)`;

const FIND_PLACES = `
  SELECT datastore.source_uri AS known, iif(
    json_valid(event.metadata),
    coalesce(event.metadata ->> '$.originalSourceUri', event.metadata ->> '$.sourceUri'), NULL
  ) AS chosen
  FROM event_update AS event JOIN datastore ON datastore.guid = datastore_guid
  WHERE datastore_guid = ? AND event_sequence = ?`;

/** From the newest copy back to the last one that was whole. None when the newest import has left no copy. */
export async function listOrigins(datastore: PrunedDatastore): Promise<readonly Origin[]> {
  const origins = await listRemainingOrigins(datastore);
  return origins[0]?.sequence === findNewestImport(datastore) ? origins : [];
}

/** The same without regard to whether that import has left one. */
export async function listRemainingOrigins(datastore: PrunedDatastore): Promise<readonly Origin[]> {
  const newest = findNewestImport(datastore);
  if (newest === undefined) return [];
  const origins: Origin[] = [];
  let isOutdated = false;
  for await (const { sequence, isFormer } of listImportsOfPresent(datastore, newest)) {
    const origin = await readOrigin(datastore, sequence);
    if (origin) origins.push({ ...origin, isOutdated, isFormer });
    else isOutdated ||= await hasLeftNoCopy(datastore, sequence);
    if (origin?.isWhole) break;
  }
  return origins;
}

function findNewestImport({ vaultDb, datastoreGuid }: PrunedDatastore): number | undefined {
  const { eventPackagePath = "" } = findNewestArchivedEvent(vaultDb, datastoreGuid) ?? {};
  return parseEventSequenceFromPackagePath(eventPackagePath);
}

/** By which entries may tell that they came from a copy. Those of older vaults know only the folder that was chosen. */
export async function listNamesIn(datastoreDir: string, origin: Origin): Promise<readonly string[]> {
  const names = namesInArchive(origin.manifest.archive);
  const files = await listFilesInFolder(datastoreDir, origin);
  const folders = names.map((name) => `${name}/`);
  return [...names, ...folders, ...files.map((path) => posix.join(origin.place, path))];
}

/** Of a folder that doesn't lie in that of the source, entries tell "Recipes/", or "Recipes-2/" when that was taken. */
export const isFromElsewhere = (name: string, { elsewhere }: Pick<Origin, "elsewhere">): boolean =>
  elsewhere !== undefined &&
  name.endsWith("/") &&
  (`${elsewhere}/`.endsWith(`/${name}`) || name.replace(/-\d+\/$/, "") === posix.basename(elsewhere));

/** From the chosen folder down. None when files were chosen. */
export async function listFilesInFolder(
  datastoreDir: string,
  { sequence, manifest: { archive } }: Pick<Origin, "sequence" | "manifest">,
): Promise<readonly string[]> {
  if (!archive.directory) return [];
  const folder = join(eventDataDir(datastoreDir, sequence), archive.directory.name);
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(folder, join(parentPath, name)).replaceAll(sep, "/"));
}

/** A copy that was cleared had nothing that isn't in a newer one. To parse a datastore anew takes no source. */
async function hasLeftNoCopy({ datastoreDir }: PrunedDatastore, sequence: number): Promise<boolean> {
  const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => null);
  return metadata?.dataArchivePruned === undefined && metadata?.importType !== "reparse";
}

type Import = Required<Pick<Origin, "sequence" | "isFormer">>;

/** From this one back. What a rewind has undone is left out. */
async function* listImportsOfPresent(datastore: PrunedDatastore, newest: number): AsyncIterable<Import> {
  const { vaultDb, datastoreGuid: guid } = datastore;
  const returns = traceReturns(listRewinds(vaultDb, guid), findReconstructableTip(vaultDb, guid) ?? 0);
  for await (const each of listImports(datastore, newest)) {
    if (!returns.some(isUndoneBy(each.sequence))) yield each;
  }
}

async function* listImports(datastore: PrunedDatastore, newest: number): AsyncIterable<Import> {
  const { vaultDb, datastoreGuid: guid } = datastore;
  const rebuiltFrom = vaultDb.get<{ sequence: number | null }>(FIND_REBUILT, guid)!.sequence ?? 0;
  let first = newest;
  for (let sequence: number | null = newest; sequence !== null; ) {
    yield { sequence, isFormer: sequence <= rebuiltFrom };
    first = sequence;
    sequence = vaultDb.get<{ sequence: number | null }>(FIND_IMPORT_BEFORE, {
      guid,
      before: first,
    })!.sequence;
  }
  if (rebuiltFrom > 0) yield* listFormerImports(datastore, first);
}

/** Back to the last rewind, whose package doesn't tell what it has undone. */
async function* listFormerImports({ datastoreDir }: PrunedDatastore, first: number): AsyncIterable<Import> {
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (sequence > first) continue;
    const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => undefined);
    if (metadata === undefined || metadata?.datasourceName === REWIND_PACKAGE) return;
    if (metadata && sequence < first) yield { sequence, isFormer: true };
  }
}

/** Nothing without a copy, or when that was given up. */
export async function readOrigin(
  { vaultDb, datastoreGuid, datastoreDir }: PrunedDatastore,
  sequence: number,
): Promise<Origin | undefined> {
  const path = join(eventDataDir(datastoreDir, sequence), SOURCE_MANIFEST_FILENAME);
  const manifest = parseArchivedManifest(await readManifestText(path).catch(() => ""));
  const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => null);
  const { data } = MetadataSchema.safeParse(metadata);
  if (!manifest || !data || data.dataArchivePruned !== undefined) return undefined;
  const { missingParts, keepsAll = false } = data.statistics ?? {};
  const isPartlyUnread = data.statistics?.isPartlyUnread ?? (await mayBePartlyUnread(datastoreDir, sequence));
  const isDamaged = isPartlyUnread || manifest.archive.directory?.isPartial === true;
  const isWhole = missingParts === undefined && !isDamaged && !keepsAll;
  const isPlaceKnown = isWhole || !manifest.archive.directory;
  const place = isPlaceKnown ? { place: "" } : findPlace(vaultDb, datastoreGuid, sequence);
  return { sequence, manifest, isWhole, isDamaged, keepsAll, ...place };
}

/** An update may have been made from a folder within that of the source. */
function findPlace(
  vaultDb: QueryConnection,
  guid: string,
  sequence: number,
): Pick<Origin, "place" | "elsewhere"> {
  const places = vaultDb.get<{ known: string | null; chosen: string | null }>(FIND_PLACES, guid, sequence);
  const known = normalizeSourceUri(places?.known ?? "");
  const chosen = normalizeSourceUri(places?.chosen ?? "");
  if (!chosen) return { place: "" };
  if (known && isInside(known, chosen)) return { place: relative(known, chosen).replaceAll(sep, "/") };
  return { place: "", elsewhere: chosen.replaceAll(sep, "/") };
}
