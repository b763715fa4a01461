/*
 * Turns requests for scheduled imports into the records that describe them, one builder for each
 * kind of source. The builders only rearrange their arguments: they read no files, check no paths
 * and keep no state. They differ mainly in the shape of `source` and in how the datastore gets its
 * name. What the request doesn't settle, such as the vault, the graph or the dataset, the caller
 * passes separately.
 */
import type {
  ReadwiseDataset,
  ScheduleRequests,
} from "../../../../../../shared/imports/schedule-requests.ts";
import type { BaseDatastoreImportSchedule } from "./import-schedule.ts";

/**
 * Goes into the records of all builders here except `buildFilesystemScheduleMetadata`.
 */
const VERSION = 1;

/**
 * The type demands a label for each dataset, so a new dataset fails to compile until it has one.
 */
const DATASET_LABELS: Readonly<Record<ReadwiseDataset, string>> = {
  highlights: "Highlights",
  reader: "Reader",
};

export interface ScheduledGraph {
  readonly name: string;
  readonly path: string;
}

/**
 * Describes a single graph, so a request for several graphs takes one call for each. The graph's
 * name completes the prefix: "Daily" and "work" give "Daily - work".
 */
export function buildRoamScheduleMetadata(
  { schedule, datastoreId, datastoreConfig }: ScheduleRequests["handleCreateRoamSchedule"],
  vaultId: string,
  { name: graphName, path: location }: ScheduledGraph,
): BaseDatastoreImportSchedule {
  const { namePrefix, description } = datastoreConfig;
  return {
    version: VERSION,
    graphName,
    source: { type: "directory", location, filePattern: "*.edn" },
    datastoreConfig: { name: `${namePrefix} - ${graphName}`, description },
    datasourceName: "roam-research",
    schedule,
    vaultId,
    datastoreId,
  };
}

/**
 * The database is given as a named system resource together with its path, which is passed on as
 * it came.
 */
export function buildIMessageScheduleMetadata(
  { schedule, datastoreId, datastoreConfig, dbPath }: ScheduleRequests["handleCreateIMessageSchedule"],
  vaultId: string,
): BaseDatastoreImportSchedule {
  return {
    version: VERSION,
    source: { type: "system-path", systemResource: "imessage-db", location: dbPath },
    datasourceName: "imessage",
    datastoreConfig,
    schedule,
    vaultId,
    datastoreId,
  };
}

/**
 * Unlike its neighbours it leaves out `datastoreId` when that is empty or undefined, and marks the
 * record as triggered by cron.
 */
export function buildFilesystemScheduleMetadata(
  request: ScheduleRequests["handleCreateFilesystemSchedule"],
  vaultId: string,
): BaseDatastoreImportSchedule {
  const { schedule, datastoreId, datastoreConfig, includeHidden, treatPackageBundlesAsFolders } = request;
  // Picks the three fields by name, so anything else in the request's schedule stays out of the
  // record.
  const { cronExpression, timezone, humanReadable } = schedule;
  // The trimmed path serves as both `location` and `path` below. A path of blanks only becomes an
  // empty string.
  const path = request.rootPath.trim();
  // Compares with undefined so that an explicit false is kept. If neither option is given the
  // object stays empty, and the record gets no `pluginConfig` at all.
  const pluginConfig = {
    ...(includeHidden !== undefined && { includeHidden }),
    ...(treatPackageBundlesAsFolders !== undefined && { treatPackageBundlesAsFolders }),
  };
  return {
    vaultId,
    datasourceName: "filesystem",
    ...(datastoreId && { datastoreId }),
    source: { type: "directory", location: path, path, recursive: true },
    ...(Object.keys(pluginConfig).length > 0 && { pluginConfig }),
    datastoreConfig,
    schedule: { cronExpression, timezone, humanReadable },
    _triggeredBy: "cron",
  };
}

export function buildAppleNotesScheduleMetadata(
  request: ScheduleRequests["handleCreateAppleNotesSchedule"],
  vaultId: string,
): BaseDatastoreImportSchedule {
  const { schedule, datastoreId, datastoreConfig, databasePath: location } = request;
  return {
    version: VERSION,
    source: { type: "system-path", systemResource: "apple-notes-db", location },
    datasourceName: "apple-notes",
    datastoreConfig,
    schedule,
    vaultId,
    datastoreId,
  };
}

export function buildChromiumBookmarksScheduleMetadata(
  request: ScheduleRequests["handleCreateChromiumBookmarksSchedule"],
  vaultId: string,
): BaseDatastoreImportSchedule {
  // The profile's folder is written to the source twice, as `path` and as `location`.
  const { schedule, datastoreId, datastoreConfig, profilePath } = request;
  return {
    version: VERSION,
    source: { type: "directory", path: profilePath, location: profilePath },
    datasourceName: "chromium-bookmarks",
    datastoreConfig,
    schedule,
    vaultId,
    datastoreId,
  };
}

export function buildLocalAiScheduleMetadata(
  request: ScheduleRequests["handleCreateLocalAiSchedule"],
  vaultId: string,
): BaseDatastoreImportSchedule {
  // One builder serves several plugins, since the request's `pluginId` becomes the datasource
  // name. `pluginConfig` appears only when families are given.
  const { schedule, datastoreId, datastoreConfig, pluginId, rootPath, includeFamilies } = request;
  return {
    version: VERSION,
    source: { type: "directory", path: rootPath, location: rootPath },
    datasourceName: pluginId,
    datastoreConfig,
    schedule,
    vaultId,
    datastoreId,
    ...(includeFamilies && { pluginConfig: { includeFamilies } }),
  };
}

/**
 * Describes one dataset. The source has no location, so `dataset` is what tells two such records
 * apart, along with the label in the name: the prefix "Books" and `reader` give "Books - Reader".
 */
export function buildReadwiseScheduleMetadata(
  { schedule, datastoreId, datastoreConfig }: ScheduleRequests["handleCreateReadwiseSchedule"],
  vaultId: string,
  dataset: ReadwiseDataset,
): BaseDatastoreImportSchedule {
  const { namePrefix, description } = datastoreConfig;
  return {
    version: VERSION,
    dataset,
    source: { type: "uri" },
    datastoreConfig: { name: `${namePrefix} - ${DATASET_LABELS[dataset]}`, description },
    datasourceName: "readwise",
    schedule,
    vaultId,
    datastoreId,
  };
}
