import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import type { TempDbBlock } from "../framework/temp-db-block.ts";
import { toTempDbRow } from "../framework/to-temp-db-block.ts";

/**
 * For importers that store their metadata as it is, without the version that `flushBlocksToTempDb` adds. An importer never
 * changes from one to the other, or each of its blocks counts as changed.
 */
export function toTempDbBlock(block: PluginBlockOutput): TempDbBlock {
  return toTempDbRow(block, JSON.stringify(block.metadata ?? {}));
}
