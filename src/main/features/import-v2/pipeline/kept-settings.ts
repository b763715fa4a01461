import { isDeepStrictEqual } from "node:util";
import { DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { BROUGHT_BY_OTHERS } from "../../../../../shared/imports/brought-by-others.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import {
  createRawDatastoreMetadataKv,
  type DatastoreMetadataKv,
} from "../../../services/datastore/datastore-metadata-kv.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import {
  FILESYSTEM_SCAN_OPTIONS_KEY,
  persistFilesystemScanOptionsMetadata,
} from "./datastore-import-metadata.ts";

const KEPT_SETTINGS_KEY = "import.settings";

type Settings = Readonly<Record<string, unknown>>;

type Request = Pick<ImportInput, "datasourceName" | "pluginConfig">;

/** Whether the user has decided something else about the content of a datastore than before. */
export function hasOtherSettings(
  metadata: DatastoreMetadataKv,
  datastoreId: number,
  request: Request,
): boolean {
  const earlier = readEarlier(metadata, datastoreId);
  // Which other imports there are decides about nothing that this one reads.
  const { [BROUGHT_BY_OTHERS]: _, ...given } = JSON.parse(JSON.stringify(findGiven(request)));
  return !isDeepStrictEqual({ ...earlier, ...given }, { ...earlier });
}

/** Only once the vault has what they bring: all later updates keep to them, and take out what they leave out. */
export function noteSettings(vault: WorkerDbClient, { input, refs }: PipelineContext): void {
  if (refs.isReparseMode || refs.datastoreId === undefined) return;
  persistFilesystemScanOptionsMetadata(vault, input, refs.datastoreId);
  keepSettings(createRawDatastoreMetadataKv(vault.raw), refs.datastoreId, input);
}

export function keepSettings(metadata: DatastoreMetadataKv, datastoreId: number, request: Request): void {
  const given = findGiven(request);
  if (Object.keys(given).length === 0) return;
  const kept = { ...readEarlier(metadata, datastoreId), ...given };
  metadata.write(datastoreId, KEPT_SETTINGS_KEY, JSON.stringify(kept));
}

/** For updates that say nothing of these settings, such as those of a schedule. */
export function readKeptSettings(metadata: DatastoreMetadataKv, datastoreId: number): Settings {
  const keys = [FILESYSTEM_SCAN_OPTIONS_KEY, KEPT_SETTINGS_KEY];
  return Object.assign({}, ...keys.map((key) => parseRecord(metadata.read(datastoreId, key))));
}

const readEarlier = (metadata: DatastoreMetadataKv, datastoreId: number) =>
  parseRecord(metadata.read(datastoreId, KEPT_SETTINGS_KEY));

function findGiven({ datasourceName, pluginConfig = {} }: Request): Settings {
  const names =
    DATASOURCES.find(({ id }) => id === DATASOURCE_ALIASES.get(datasourceName))?.keptSettings ?? [];
  const given = names.filter((name) => pluginConfig[name] !== undefined);
  return Object.fromEntries(given.map((name) => [name, pluginConfig[name]]));
}
