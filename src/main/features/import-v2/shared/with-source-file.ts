import type { BlockMetadata } from "../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import { toPlainName } from "./to-plain-name.ts";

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

/** Whether an entry of the vault, if it is known where that came from, has come from other files than this one. */
export function isFromElsewhere({ sourceFile }: BlockMetadata, file: string): boolean {
  const files = [sourceFile ?? []].flat();
  return files.length > 0 && !files.map(toPlainName).includes(toPlainName(file));
}
