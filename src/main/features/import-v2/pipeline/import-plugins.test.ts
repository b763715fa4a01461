/*
 * Holds the table of importers against the shared list of importable data sources, so that an
 * importer can't be added, dropped or changed on one side alone.
 */
import { expect, it } from "vitest";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { loadPluginManifest } from "../framework/load-plugin-manifest.ts";
import { validateVersionConsistency } from "../framework/validate-version-consistency.ts";
import { IMPORT_PLUGINS } from "./import-plugins.ts";

it("has an importer for each source that says it can be imported, and for no other", () => {
  // Arrays are compared with their order, so both lists must also name the sources in the same
  // sequence.
  expect(Object.keys(IMPORT_PLUGINS)).toEqual(IMPORTABLE_DATASOURCES.map(({ id }) => id));
});

it.each(IMPORTABLE_DATASOURCES)("the importer of $name is what its descriptor says", async (datasource) => {
  const { id, importer } = datasource;
  const plugin = await IMPORT_PLUGINS[id]!();
  const { isRemote = false, countsExports = false } = importer;
  expect([plugin.id, plugin.isRemote ?? false, plugin.countExport !== undefined]).toEqual([
    id,
    isRemote,
    countsExports,
  ]);
  // Importers without a `pluginVersion` have no version to compare with their manifest.
  if (plugin.pluginVersion) validateVersionConsistency(loadPluginManifest(id), plugin.pluginVersion);
});
