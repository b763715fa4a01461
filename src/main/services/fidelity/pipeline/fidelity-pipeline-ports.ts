import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";
import type { NormalizedCounts } from "../counters/normalized-counts.ts";
import type { BlockSideStats } from "../vault/block-side-stats.ts";
import type { BlockTree } from "../vault/block-tree.ts";

/** What an analysis asks of the vault and the plugins. Datastores are named by their GUID. */
export interface FidelityPipelinePorts {
  readonly buildBlockTree?: (datastoreGuid: string) => BlockTree;
  readonly buildFallbackStats?: (datastoreGuid: string) => BlockSideStats | null;
  readonly buildNativeCounters?: (datastoreGuid: string) => NormalizedCounts | null;
  readonly loadManifest: (pluginId: string) => PluginManifest | null;
}
