import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";

/** The same blocks, of which the entries tell the chosen files that hold them. */
export function withSourceFile(
  blocks: readonly PluginBlockOutput[],
  ...files: readonly string[]
): PluginBlockOutput[] {
  const sourceFile = toSourceFile(files);
  return blocks.map((block) =>
    block.is_entry ? { ...block, metadata: { ...block.metadata, sourceFile } } : block,
  );
}

/** The same for the same files, in whichever order they came. */
export function toSourceFile(files: readonly string[]): string | readonly string[] {
  const names = [...new Set(files)].sort();
  return names.length === 1 ? names[0]! : names;
}
