import { join } from "node:path";
import { z } from "zod";
import {
  parseArchivedManifest,
  readManifestText,
} from "../../../features/import-v2/orchestration/reprocess/read-archived-manifest.ts";
import {
  DataArchivePrunedMarkerSchema,
  readEventMetadata,
} from "../../../features/import-v2/packages/data-archive-marker.ts";
import { eventDataDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { findReconstructableTip } from "../../../features/import-v2/packages/history/find-reconstructable-tip.ts";
import { findRewindTarget } from "../../../features/import-v2/packages/history/former-events.ts";
import type { SourceManifest } from "../../../features/import-v2/packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import { isPacked } from "../../../features/import-v2/shared/source-files/place-of.ts";
import { normalizeSourceUri } from "../normalize-source-uri.ts";
import { traceReturns } from "../rewind/trace-returns.ts";
import { mayBePartlyUnread } from "./may-be-partly-unread.ts";
import { listRewinds, type PrunedDatastore } from "./prune-link-inputs.ts";

/** An import from which a source may have something now. */
export interface ImportBehind {
  readonly sequence: number;
  /** The file or folder that was read. Nothing for several files, and where nobody knows it any more. */
  readonly place?: string;
  /** The archive from which that was unpacked. */
  readonly archive?: string;
  /** What it has kept of that. Nothing without a copy, and where nobody knows what was given up. */
  readonly manifest?: Pick<SourceManifest, "archive">;
  readonly isGivenUp: boolean;
  /** Whether the copy was given up since newer ones had all of it, and these still count. */
  readonly isReplaced: boolean;
  /** Whether it could be read only in part. */
  readonly isDamaged: boolean;
  /** If that is only since its folder holds links or unreadable files that make no entries, the checksum of these. */
  readonly leftOut?: string;
  /** The checksum of what the vault had to keep as the files lacked it: "" for nothing, null where nobody knows. */
  readonly kept: string | null;
  /** Whether the source then held nothing that these files lacked. */
  readonly isWhole: boolean;
}

const PackageSchema = z.object({
  importId: z.string().optional(),
  importType: z.string().optional(),
  dataArchivePruned: z.unknown().optional(),
  statistics: z
    .object({
      missingParts: z.unknown().optional(),
      isPartlyUnread: z.boolean().optional(),
      keptChecksum: z.string().optional(),
      /** What earlier versions have noted in place of the checksum. */
      keepsAll: z.boolean().optional(),
    })
    .optional(),
});

const selectBefore = (table: "event_import" | "event_update") => `
  SELECT * FROM (
    SELECT event_sequence AS sequence, iif(json_valid(metadata), coalesce(
      nullif(metadata ->> '$.sourceUri', ''), metadata ->> '$.originalSourceUri'), NULL) AS place,
      iif(json_valid(metadata), metadata ->> '$.originalSourceUri', NULL) AS original
    FROM ${table} WHERE datastore_guid = $guid AND event_sequence < $before ORDER BY event_sequence DESC LIMIT 1)`;
const FIND_BEFORE = `
  ${selectBefore("event_import")} UNION ALL ${selectBefore("event_update")} ORDER BY sequence DESC LIMIT 1`;

const FIND_REBUILT = `
  SELECT max(metadata ->> '$.rebuiltFrom') AS sequence FROM event_import
  WHERE datastore_guid = ? AND json_valid(metadata)`;

interface Found {
  readonly sequence: number;
  readonly place?: string | null;
  readonly original?: string | null;
  /** Whether the source has gone back to a state that had this one, or an older one. */
  readonly hasGoneBack: boolean;
}

/** From the newest one that isn't undone back to the last one whose files had all that the source then held. */
export async function listImportsBehind(datastore: PrunedDatastore): Promise<readonly ImportBehind[]> {
  const imports: ImportBehind[] = [];
  for await (const each of followImports(datastore)) {
    imports.push(each);
    if (each.isWhole) break;
  }
  return imports;
}

/** From the newest one that isn't undone back to the first. */
export async function* followImports(datastore: PrunedDatastore): AsyncIterable<ImportBehind> {
  for await (const found of listImports(datastore)) {
    const read = await readImport(datastore, found);
    if (read) yield read;
  }
}

async function* listImports(datastore: PrunedDatastore): AsyncIterable<Found> {
  const { vaultDb, datastoreGuid: guid } = datastore;
  const returns = traceReturns(listRewinds(vaultDb, guid), findReconstructableTip(vaultDb, guid) ?? 0);
  const goBackFrom = (sequence: number): number =>
    returns.reduce(
      (last, { eventSequence, targetSequence }) =>
        targetSequence < last && last < eventSequence ? targetSequence : last,
      sequence,
    );
  const isBeforeReturn = (sequence: number) =>
    returns.some(({ targetSequence }) => sequence <= targetSequence);
  let before = Number.MAX_SAFE_INTEGER;
  for (;;) {
    const found = vaultDb.get<Omit<Found, "hasGoneBack">>(FIND_BEFORE, { guid, before });
    if (!found) break;
    const last = goBackFrom(found.sequence);
    before = last < found.sequence ? last + 1 : found.sequence;
    if (last === found.sequence) yield { ...found, hasGoneBack: isBeforeReturn(last) };
  }
  const rebuiltFrom = vaultDb.get<{ sequence: number | null }>(FIND_REBUILT, guid)!.sequence ?? 0;
  for await (const former of listFormerImports(datastore, goBackFrom(rebuiltFrom))) {
    yield { ...former, hasGoneBack: former.hasGoneBack || isBeforeReturn(former.sequence) };
  }
}

/** A rebuilt vault doesn't know them any more. Their packages do, and those of rewinds tell where the source went back to. */
async function* listFormerImports(
  { datastoreDir }: PrunedDatastore,
  rebuiltFrom: number,
): AsyncIterable<Found> {
  let last = rebuiltFrom;
  let hasGoneBack = false;
  if (last === 0) return;
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (sequence > last) continue;
    const target = findRewindTarget(await readEventMetadata(datastoreDir, sequence).catch(() => null));
    if (target === undefined) yield { sequence, hasGoneBack };
    else [last, hasGoneBack] = [target, true];
  }
}

/** Nothing without a copy, or when that was given up. */
export async function readKeptManifest(
  datastoreDir: string,
  sequence: number,
): Promise<SourceManifest | undefined> {
  const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => null);
  if (!metadata || metadata.dataArchivePruned !== undefined) return undefined;
  const path = join(eventDataDir(datastoreDir, sequence), SOURCE_MANIFEST_FILENAME);
  return parseArchivedManifest(await readManifestText(path).catch(() => ""));
}

/** Nothing when it has read no source. */
async function readImport(
  { datastoreDir }: PrunedDatastore,
  { sequence, place: chosen, original, hasGoneBack }: Found,
): Promise<ImportBehind | undefined> {
  const metadata = await readEventMetadata(datastoreDir, sequence).catch(() => null);
  const { data } = PackageSchema.safeParse(metadata);
  if (data?.importType === "reparse") return undefined;
  const isGivenUp = data?.dataArchivePruned !== undefined;
  const { archive } = DataArchivePrunedMarkerSchema.safeParse(data?.dataArchivePruned).data ?? {};
  const manifest = archive ? { archive } : await readKeptManifest(datastoreDir, sequence);
  const { missingParts, isPartlyUnread, keptChecksum, keepsAll } = data?.statistics ?? {};
  const isUnread = isPartlyUnread ?? (await mayBePartlyUnread(datastoreDir, sequence));
  const { isPartial = false, leftOut } = manifest?.archive.directory ?? {};
  const isDamaged = !data || isUnread || isPartial;
  const kept = keptChecksum ?? (keepsAll ? null : "");
  const place = normalizeSourceUri(chosen ?? "");
  return {
    sequence,
    ...(place && { place }),
    ...(original && (original !== chosen || isPacked(original)) && { archive: original }),
    ...(manifest && { manifest }),
    isGivenUp,
    isReplaced: isGivenUp && !hasGoneBack,
    isDamaged,
    ...(data && !isUnread && leftOut !== undefined && { leftOut }),
    kept,
    isWhole: missingParts === undefined && !isDamaged && kept === "",
  };
}
