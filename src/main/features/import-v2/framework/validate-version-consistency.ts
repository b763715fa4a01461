import { major } from "semver";
import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";

/** A plugin's own version is the major number of its manifest's. */
export function validateVersionConsistency({ version }: PluginManifest, pluginVersion: number): void {
  if (major(version) !== pluginVersion) {
    throw new Error(`Manifest version ${version} does not match plugin version ${pluginVersion}`);
  }
}
