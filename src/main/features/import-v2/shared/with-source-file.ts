import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";

/** The same blocks, of which the entries tell the chosen file that they came from. */
export function withSourceFile(
  blocks: readonly PluginBlockOutput[],
  sourceFile: string,
): PluginBlockOutput[] {
  return blocks.map((block) =>
    block.is_entry ? { ...block, metadata: { ...block.metadata, sourceFile } } : block,
  );
}
