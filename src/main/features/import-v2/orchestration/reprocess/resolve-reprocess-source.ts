/*
 * Leads from a datastore's guid to the folder and the manifest of the archive it can be imported
 * from again. The newest event that counts gives a sequence number, the number gives the folder,
 * and the folder is then checked for a prune marker, a readable manifest, a valid one and the
 * files it names. The first check that fails ends the search with a code and a message instead of
 * an exception. The order matters, since each check relies on those before it.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";
import { readDataArchivePrunedMarker } from "../../packages/data-archive-marker.ts";
import { eventDataDir } from "../../packages/event-folders.ts";
import { namesInArchive, type SourceManifest } from "../../packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../shared/source-archive-files.ts";
import { findNewestArchivedEvent } from "./find-newest-archived-event.ts";
import { parseArchivedManifest, readManifestText } from "./read-archived-manifest.ts";

/** The archived source of a datastore's newest import that still counts. */
export interface ReprocessSource {
  readonly eventSequence: number;
  readonly dataDir: string;
  readonly manifest: SourceManifest;
}

/**
 * `NO_SOURCE_DATA` covers two cases: an event without a package path, and an archive that was
 * pruned.
 */
export interface ReprocessSourceError {
  readonly code:
    | "NO_EVENTS"
    | "NO_SOURCE_DATA"
    | "MANIFEST_MISSING"
    | "MANIFEST_INVALID"
    | "SOURCE_FILE_MISSING";
  readonly message: string;
  /** What the archive should hold, when only its files are missing. */
  readonly manifest?: SourceManifest;
}

export type ReprocessResolution =
  | { readonly ok: true; readonly source: ReprocessSource }
  | { readonly ok: false; readonly error: ReprocessSourceError };

/**
 * Limits how many files are looked up at the same time, since an archive may name very many.
 */
const FILES_AT_ONCE = 32;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.reprocess");

/** Finds what a datastore can be imported from again without its original source. */
export async function resolveReprocessSource(
  vault: QueryConnection,
  vaultPath: string,
  datastoreGuid: string,
): Promise<ReprocessResolution> {
  const event = findNewestArchivedEvent(vault, datastoreGuid);
  logger.debug("Source resolution: selected event", { datastoreGuid, ...event });
  if (!event) {
    return fail("NO_EVENTS", `No import or update events found for datastore ${datastoreGuid}`);
  }
  if (!event.eventPackagePath) {
    const message = `Most recent event for datastore ${datastoreGuid} has no event package path`;
    return fail("NO_SOURCE_DATA", message);
  }
  // Only the number is taken from the stored path. The folder is built from `vaultPath` and the
  // guid, so the path's own prefix plays no part.
  const eventSequence = parseEventSequenceFromPackagePath(event.eventPackagePath);
  if (eventSequence === undefined) {
    return fail("MANIFEST_INVALID", `Could not parse event sequence for datastore ${datastoreGuid}`);
  }
  return resolveArchive(join(vaultPath, "datastores", datastoreGuid), eventSequence);
}

export function parseEventSequenceFromPackagePath(eventPackagePath: string): number | undefined {
  const digits = /\/events\/(\d+)\/metadata\.json$/.exec(eventPackagePath)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

async function resolveArchive(datastoreDir: string, eventSequence: number): Promise<ReprocessResolution> {
  // Comes before the manifest is read, or a pruned archive could be reported as merely missing its
  // manifest.
  if (await readDataArchivePrunedMarker(datastoreDir, eventSequence)) {
    const details = { datastoreDir, eventSequence };
    logger.warn("Source resolution: resolved event archive was reclaimed by tail-prune", details);
    return fail(
      "NO_SOURCE_DATA",
      `Source archive for event sequence ${eventSequence} was reclaimed by a permanent-undo tail prune. Reprocess from the live source instead.`,
    );
  }
  const dataDir = eventDataDir(datastoreDir, eventSequence);
  // Any failure to read counts as a missing manifest, not just the absence of the file.
  const text = await readManifestText(join(dataDir, SOURCE_MANIFEST_FILENAME)).catch(() => undefined);
  if (text === undefined) {
    return fail("MANIFEST_MISSING", `Source data not found for event sequence ${eventSequence}`);
  }
  const manifest = parseArchivedManifest(text);
  if (!manifest) {
    return fail("MANIFEST_INVALID", `Invalid source manifest for event sequence ${eventSequence}`);
  }
  logger.debug("Source resolution: manifest validated", { type: manifest.archive.type });

  const missing = await findMissingArchiveFiles(dataDir, manifest);
  if (missing.length > 0) {
    logger.warn("Source resolution: archive files missing on disk", { eventSequence, missing });
    const message = `Source archive is incomplete for event sequence ${eventSequence}: missing ${missing.join(", ")}. Re-import this datastore to repair the archive.`;
    // Built without `fail`, because this refusal alone also carries the manifest.
    return { ok: false, error: { code: "SOURCE_FILE_MISSING", message, manifest } };
  }
  logger.debug("Source resolution: complete", { eventSequence });
  return { ok: true, source: { eventSequence, dataDir, manifest } };
}

/** Gives the names of the archived files and folders that are no longer there. */
export async function findMissingArchiveFiles(
  dataDir: string,
  { archive }: SourceManifest,
): Promise<string[]> {
  const names = namesInArchive(archive);
  // The answers must stay in the order of the names, since the filter below pairs them by index:
  // `a` and `b` with true and false give `b`.
  const arePresent = await mapConcurrently(names, FILES_AT_ONCE, (name) => isPresent(join(dataDir, name)));
  return names.filter((_, index) => !arePresent[index]);
}

/**
 * Any error of `stat` counts as absent, also a denied access. Folders pass like files, and neither
 * size nor content is compared.
 */
function isPresent(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

function fail(code: ReprocessSourceError["code"], message: string): ReprocessResolution {
  return { ok: false, error: { code, message } };
}
