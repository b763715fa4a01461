import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import type { TempDbBlock } from "../framework/temp-db-block.ts";
import { toTempDbBlock as toVersionedTempDbBlock } from "../framework/to-temp-db-block.ts";

/** For importers that store their metadata as it is, without the version that `flushBlocksToTempDb` adds. */
export function toTempDbBlock({ metadata = {}, ...block }: PluginBlockOutput): TempDbBlock {
  return { ...toVersionedTempDbBlock(block), metadata: JSON.stringify(metadata) };
}
