import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";

/** The manifest of each import plugin by the plugin's id. */
export const PLUGIN_MANIFEST_INDEX: Readonly<Record<string, PluginManifest>> = Object.fromEntries(
  IMPORTABLE_DATASOURCES.map(({ id, importer }) => [id, importer.manifest]),
);
