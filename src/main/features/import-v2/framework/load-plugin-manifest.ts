/*
 * Looks up a plugin's manifest in the index by its id and validates it on first use. A manifest
 * that passes stays in a module-wide map, so later calls get the same object without a new check.
 * Failures throw and aren't remembered.
 */
import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";
import { PLUGIN_MANIFEST_INDEX } from "./plugin-manifest-index.ts";
import { PluginManifestSchema } from "./plugin-manifest-schema.ts";

const validated = new Map<string, PluginManifest>();

export function loadPluginManifest(pluginId: string): PluginManifest {
  const known = validated.get(pluginId);
  if (known) return known;
  // Own keys only, so that an id such as `toString` counts as not found instead of reaching an
  // inherited member.
  if (!Object.hasOwn(PLUGIN_MANIFEST_INDEX, pluginId)) {
    const available = Object.keys(PLUGIN_MANIFEST_INDEX).join(", ");
    throw new Error(
      `Plugin manifest not found for "${pluginId}": not present in plugin-manifest-index. Available plugins: ${available}`,
    );
  }
  const { data, error } = PluginManifestSchema.safeParse(PLUGIN_MANIFEST_INDEX[pluginId]);
  if (error) {
    const issues = error.issues.map(({ path, message }) => `\n  - ${path.join(".")}: ${message}`);
    throw new Error(`Invalid plugin manifest for "${pluginId}":${issues.join("")}`);
  }
  validated.set(pluginId, data);
  return data;
}
