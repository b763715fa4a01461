import { isDeepStrictEqual } from "node:util";
import { DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { DatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { FILESYSTEM_SCAN_OPTIONS_KEY } from "./datastore-import-metadata.ts";

const KEPT_SETTINGS_KEY = "import.settings";

type Settings = Readonly<Record<string, unknown>>;

/**
 * Remembers what the user has decided about the content of a datastore, and answers whether that is something else than
 * before.
 */
export function keepSettings(
  metadata: DatastoreMetadataKv,
  datastoreId: number,
  { datasourceName, pluginConfig = {} }: Pick<ImportInput, "datasourceName" | "pluginConfig">,
): boolean {
  const names =
    DATASOURCES.find(({ id }) => id === DATASOURCE_ALIASES.get(datasourceName))?.keptSettings ?? [];
  const given = names.filter((name) => pluginConfig[name] !== undefined);
  if (given.length === 0) return false;
  const earlier = parseRecord(metadata.read(datastoreId, KEPT_SETTINGS_KEY));
  const kept = { ...earlier, ...Object.fromEntries(given.map((name) => [name, pluginConfig[name]])) };
  metadata.write(datastoreId, KEPT_SETTINGS_KEY, JSON.stringify(kept));
  return !isDeepStrictEqual(JSON.parse(JSON.stringify(kept)), earlier);
}

/** For updates that say nothing of these settings, such as those of a schedule. */
export function readKeptSettings(metadata: DatastoreMetadataKv, datastoreId: number): Settings {
  const keys = [FILESYSTEM_SCAN_OPTIONS_KEY, KEPT_SETTINGS_KEY];
  return Object.assign({}, ...keys.map((key) => parseRecord(metadata.read(datastoreId, key))));
}
