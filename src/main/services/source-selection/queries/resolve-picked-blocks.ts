/*
 * Looks up picked blocks by id and by source uid, takes along what the expansion asks for, and
 * makes entries of them. What isn't found becomes a missing entry instead of an error. The order
 * is fixed: blocks by id, missing ids, blocks by uid, missing uids. Duplicates are left in, to be
 * merged when the inventory is built.
 */
import type { SourceKind } from "../../../../../shared/context-packages/source-inventory.ts";
import type { SelectorExpansion } from "../../../../../shared/context-packages/source-selector.ts";
import {
  expandBlocks,
  type FoundBlock,
  findBlocksById,
  findBlocksBySourceUid,
} from "./find-picked-blocks.ts";
import type { SelectionView, SourceEntry } from "./source-entry.ts";

export interface PickedBlocks {
  readonly blockIds?: readonly number[];
  readonly sourceUids?: readonly string[];
  readonly expansion?: SelectorExpansion | undefined;
  readonly kind: SourceKind;
  /** With which the source ids of blocks begin that aren't there. */
  readonly missingPrefix?: string;
}

/** The blocks with all that is taken along with them, and those that aren't there. */
export function resolvePickedBlocks(
  view: SelectionView,
  { blockIds = [], sourceUids = [], expansion, kind, missingPrefix = "missing:block" }: PickedBlocks,
): SourceEntry[] {
  const { vault } = view;
  const byId = findBlocksById(vault, blockIds);
  const byUid = findBlocksBySourceUid(vault, sourceUids);
  // Taken from the blocks before they are expanded, so that what is missing is judged by the
  // lookup alone.
  const knownIds = new Set(byId.map(({ blockId }) => blockId));
  const knownUids = new Set(byUid.map(({ sourceUid }) => sourceUid));
  const missing = { kind, status: "missing" } as const;
  return [
    ...toBlockEntries(view, expandBlocks(vault, byId, expansion), kind),
    ...blockIds
      .filter((blockId) => !knownIds.has(blockId))
      .map((blockId) => {
        const sourceId = `${missingPrefix}:${blockId}`;
        return { ...missing, sourceId, blockId, reason: "block not found" };
      }),
    ...toBlockEntries(view, expandBlocks(vault, byUid, expansion), kind),
    ...sourceUids
      .filter((sourceUid) => !knownUids.has(sourceUid))
      .map((sourceUid) => {
        const sourceId = `missing:sourceUid:${sourceUid}`;
        return { ...missing, sourceId, sourceUid, reason: "source uid not found" };
      }),
  ];
}

export function toBlockEntries(
  { hiddenDatastores }: SelectionView,
  blocks: readonly FoundBlock[],
  kind: SourceKind,
): SourceEntry[] {
  // A block in a hidden datastore stays in the list as denied, so that the accounting can tell of
  // it.
  return blocks.map((block) => {
    // The source id depends on the block alone and not on the kind, so a block picked by two
    // selectors can be known as the same source.
    const source = { sourceId: `block:${block.blockId}`, kind, ...block };
    return hiddenDatastores.has(block.datastoreId)
      ? { ...source, status: "denied", reason: "outside-effective-authority" }
      : { ...source, status: "included" };
  });
}

/** A block that has both ids goes by its own. */
export function partPickedBlocks(
  blocks: readonly { readonly blockId?: number | undefined; readonly sourceUid?: string | undefined }[],
): { readonly blockIds: number[]; readonly sourceUids: string[] } {
  // The results `{ sourceUid: "d" }, { blockId: 2 }, {}, { blockId: 9 }` part into the block ids 2
  // and 9 and the uid `d`. One without either id drops out, as does an empty uid.
  return {
    blockIds: blocks.flatMap(({ blockId }) => blockId ?? []),
    sourceUids: blocks.flatMap(({ blockId, sourceUid }) => (blockId === undefined && sourceUid) || []),
  };
}
