/*
 * Finds an import's archived source files in two steps: the database gives the path of the event's
 * package, and the manifest in that event's data folder gives the names. The names are resolved
 * below the data folder and checked together. Whatever goes wrong ends in an empty list, which the
 * analysis takes as having no source.
 */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type Database from "better-sqlite3";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { readManifestText } from "../../../features/import-v2/orchestration/reprocess/read-archived-manifest.ts";
import {
  namesInArchive,
  SourceManifestContentSchema,
} from "../../../features/import-v2/packages/source-manifest.ts";
import { SOURCE_MANIFEST_FILENAME } from "../../../features/import-v2/shared/source-archive-files.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { buildEventDataPath } from "../../../filesystem/paths/event-package-paths.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface ImportPlace {
  readonly vaultId: string;
  /** The vault's data folder. */
  readonly vaultPath: string | null;
  readonly datastoreGuid: string;
  /**
   * Null asks for the newest event of the datastore.
   */
  readonly eventSequence: number | null;
  /** Where the vault itself doesn't know it any more. */
  readonly eventPackagePath?: string | null;
}

const logger = OTelLoggerFactory.getLogger("kestrune.features.fidelity-analysis");

/**
 * The kept copies of what an import was given: a folder, a file or several. Without a sequence they are those of the
 * datastore's newest import. None when one of them is missing, since the rest would pass for the whole.
 */
export async function resolveSourceFilePaths(
  vault: Database.Database,
  { vaultId, vaultPath, datastoreGuid, eventSequence, eventPackagePath }: ImportPlace,
): Promise<string[]> {
  if (!vaultPath) return [];
  try {
    // The path given by the caller counts only where the vault has no row for the event.
    const packagePath = findPackagePath(vault, datastoreGuid, eventSequence) ?? eventPackagePath;
    // The await keeps a rejection inside this try; without it the catch below would miss it.
    return packagePath ? await resolveFilesFromEventPath(vaultPath, datastoreGuid, packagePath) : [];
  } catch (error) {
    const details = { vaultId, datastoreGuid, error: messageOf(error) };
    logger.warn("Failed to resolve source file path", details);
    return [];
  }
}

async function resolveFilesFromEventPath(
  vaultPath: string,
  datastoreGuid: string,
  eventPackagePath: string,
): Promise<string[]> {
  const eventSequence = /\/events\/(\d+)/.exec(eventPackagePath)?.[1];
  if (!eventSequence) return [];
  const dataFolder = join(vaultPath, buildEventDataPath(datastoreGuid, Number(eventSequence)));
  const manifest = await readManifest(join(dataFolder, SOURCE_MANIFEST_FILENAME));
  if (manifest === undefined) return [];
  const { data, error } = SourceManifestContentSchema.safeParse(manifest);
  if (!data) {
    logger.warn("Invalid source manifest schema", {
      datastoreGuid,
      eventSequence,
      artifact: SOURCE_MANIFEST_FILENAME,
      error: z.prettifyError(error),
    });
    return [];
  }
  const paths = namesInArchive(data.archive).map((name) => resolve(dataFolder, name));
  // A name such as "../outside" leaves the data folder, and "." is the folder itself; neither is a
  // kept file. As resolve also accepts absolute names, the check has to follow it.
  const isKept = (path: string) => path !== dataFolder && isInside(dataFolder, path) && existsSync(path);
  // An archive without names passes this check too and gives the same empty list.
  return paths.every(isKept) ? paths : [];
}

function findPackagePath(
  vault: Database.Database,
  guid: string,
  eventSequence: number | null,
): string | undefined {
  // The slashes keep event 1 from matching "/events/10/". The second pattern is for a path that
  // ends with the number.
  const ofEvent =
    eventSequence === null ? "" : "AND (event_package_path LIKE $below OR event_package_path LIKE $itself)";
  const select = (table: "event_import" | "event_update") => `
    SELECT event_package_path, event.ctime FROM ${table} JOIN event ON event._id = event_id
    WHERE datastore_guid = $guid AND event_package_path IS NOT NULL ${ofEvent}`;
  // Imports and updates are put together before sorting, so the newest of both kinds wins. ctime
  // is selected for that order alone, and pluck then leaves just the path.
  return vault
    .prepare<object, string>(
      `${select("event_import")} UNION ALL ${select("event_update")} ORDER BY ctime DESC LIMIT 1`,
    )
    .pluck()
    .get({
      guid,
      ...(eventSequence !== null && {
        below: `%/events/${eventSequence}/%`,
        itself: `%/events/${eventSequence}`,
      }),
    });
}

/**
 * A manifest that can't be read or parsed is undefined without a log entry; one that parses but
 * doesn't fit the schema is logged by the caller.
 */
async function readManifest(path: string): Promise<unknown> {
  try {
    return JSON.parse(await readManifestText(path));
  } catch {
    return undefined;
  }
}
