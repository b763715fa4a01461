import type { PluginManifest } from "./plugin-manifest.ts";

/** The manifest of each import plugin by the plugin's id. */
export const PLUGIN_MANIFEST_INDEX: Readonly<Record<string, PluginManifest>> = {
  chatgpt: {
    version: "1.0.0",
    capabilities: ["conversations", "resources", "source-archive"],
    metadataDomainType: "conversation",
    metadataSchemaVersion: "1.0.0",
    schemaCompatibility: [">=1.0.0 <3.0.0"],
    archivePolicy: "full",
  },
};
