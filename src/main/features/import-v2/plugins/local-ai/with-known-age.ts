/*
 * Gives blocks that are imported again the creation and modification times kept from the last
 * import, provided that the whole batch is unchanged. Each block is looked up by its uid and
 * compared by content hash and by number of children.
 */
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { withLocalAiBlockHashes } from "./blocks/local-ai-blocks.ts";

/** What says the same as at the last import is as old as then, whatever its files say by now. */
export function withKnownAge(
  blocks: readonly PluginBlockOutput[],
  knownBlocks: KnownBlocks | undefined,
): readonly PluginBlockOutput[] {
  if (!knownBlocks) return blocks;
  const children = Map.groupBy(blocks, ({ container }) => container);
  const aged: PluginBlockOutput[] = [];
  for (const block of blocks) {
    const { source_uid: uid } = block;
    const known = knownBlocks.find(uid);
    const saysTheSame =
      textHashOf(knownBlocks.metadataOf(uid)) === textHashOf(withLocalAiBlockHashes(block).metadata) &&
      knownBlocks.countChildren(uid) === (children.get(uid)?.length ?? 0);
    // All or nothing: if the third of three blocks differs, the two copies already made are
    // dropped and all three keep the times they came with.
    if (!known || !saysTheSame) return blocks;
    aged.push({ ...block, ctime: new Date(known.ctime), mtime: new Date(known.mtime) });
  }
  return aged;
}

const textHashOf = (metadata: BlockMetadata | undefined): string | undefined =>
  (metadata?.hashes as { readonly content?: string } | undefined)?.content;
