import type { ImportInput, ImportSource } from "../../../../../../shared/imports/import-input.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { deriveDatastoreSourceUri } from "../../shared/derive-datastore-source-uri.ts";
import type { RoamBackupFile, RoamDiscoveryService } from "../discovery/roam-discovery-service.ts";
import type { BaseDatastoreImportSchedule } from "./import-schedule.ts";
import type { ScheduledUpdateCallbacks } from "./scheduled-update-callbacks.ts";

type Discovery = Pick<RoamDiscoveryService, "getLatestBackupFile" | "getGraphByName">;
type Callbacks = Pick<ScheduledUpdateCallbacks, "resolveRoamDiscoveryService" | "findPlace">;
type WhatToImport = Pick<ImportInput, "source" | "pluginConfig" | "regionScope">;

const logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.schedules");

/** What to import now. Fails when there is nothing that could be imported. */
export async function resolveScheduledImportRequest(
  record: BaseDatastoreImportSchedule,
  callbacks: Callbacks,
): Promise<ImportInput> {
  const { vaultId, datasourceName, datastoreId, datastoreConfig, _taskId: scheduleTaskId } = record;
  // The files of a project are carried over by the next start.
  const isAskedFor = record._triggeredBy === "manual" && !record.regionScope;
  return {
    vaultId,
    datasourceName,
    datastoreName: datastoreConfig.name,
    datastoreDescription: datastoreConfig.description ?? "",
    ...(datastoreId && { datastoreId }),
    importType: "auto",
    metadata: { scheduleTaskId, ...(isAskedFor && { triggeredBy: "user" }) },
    ...(await findWhatToImport(record, callbacks)),
  };
}

async function findWhatToImport(
  record: BaseDatastoreImportSchedule,
  callbacks: Callbacks,
): Promise<WhatToImport> {
  const { source, pluginConfig, regionScope } = record;
  switch (record.datasourceName) {
    case "roam-research":
      return { source: await resolveRoamBackup(record, await callbacks.resolveRoamDiscoveryService()) };
    case "imessage": {
      const importMode = "direct-database";
      const iMessageDbPath = await findPlace(record, callbacks);
      return {
        source: { type: "data", data: { mode: importMode } },
        pluginConfig: { importMode, ...(iMessageDbPath && { iMessageDbPath }) },
      };
    }
    case "apple-notes": {
      const databasePath = await findPlace(record, callbacks);
      return {
        source: { type: "data", data: { mode: "default-database" } },
        ...(databasePath && { pluginConfig: { databasePath } }),
      };
    }
    case "filesystem":
    case "chromium-bookmarks":
    case "codex-local":
    case "claude-code-local":
      return {
        source: toFolderSource(await findPlace(record, callbacks)),
        ...(pluginConfig && { pluginConfig }),
        ...(record.datasourceName === "filesystem" && regionScope && { regionScope }),
      };
    case "readwise":
      return resolveReadwise(record);
    default:
      // Whether it makes sense is checked where all requests are.
      return { source: source as unknown as ImportSource };
  }
}

/** The schedule's own path is that of the day on which it was set up. A region's folder is known only to whoever asks. */
async function findPlace(
  { vaultId, datastoreId, regionScope, source }: BaseDatastoreImportSchedule,
  callbacks: Callbacks,
): Promise<string | undefined> {
  const place = datastoreId && !regionScope ? await callbacks.findPlace(vaultId, datastoreId) : undefined;
  return place ?? (source.path || source.location);
}

/** Written as in an import by hand, since the names of blocks may hang on it. */
function toFolderSource(folder = ""): ImportSource {
  const source = { type: "directory", path: folder, recursive: true } as const;
  return { ...source, path: deriveDatastoreSourceUri(source) || folder };
}

function resolveReadwise({ dataset, updatedAfter }: BaseDatastoreImportSchedule): WhatToImport {
  if (!dataset) throw new Error("Missing or invalid dataset for Readwise scheduled import");
  return {
    source: { type: "data", data: { mode: "remote-api" } },
    pluginConfig: { readwiseSourceType: "api", dataset, ...(updatedAfter && { updatedAfter }) },
  };
}

async function resolveRoamBackup(
  record: BaseDatastoreImportSchedule,
  discovery: Discovery | undefined,
): Promise<ImportSource> {
  if (!discovery) throw new Error("RoamDiscoveryService not available");
  if (!record.graphName) throw new Error("Missing graphName for Roam scheduled import");
  const backup = await findLatestRoamBackup(record, discovery);
  if (!backup) throw new Error(`No backup file found for graph: ${record.graphName}`);
  const { path, name, size, format: mimeType } = backup;
  logger.info("Found Roam backup file", { path });
  return { type: "file", path, name, size, mimeType };
}

export async function findLatestRoamBackup(
  { source, graphName }: Pick<BaseDatastoreImportSchedule, "source" | "graphName">,
  discovery: Discovery,
): Promise<RoamBackupFile | null> {
  const { type, location } = source;
  const stored = type === "directory" && location ? await discovery.getLatestBackupFile(location) : null;
  if (stored || !graphName) return stored;
  return (await discovery.getGraphByName(graphName))?.latestBackupFile ?? null;
}
