import { dirname } from "node:path";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import type { BlockTree } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { matchInventory } from "./comparator.ts";
import { matchRecordsToRoots, type RecordMatching } from "./match-records-to-roots.ts";

/** One file of a source, and what the vault holds of it. */
export interface SourceFile {
  readonly inventory: SourceInventory;
  readonly tree: BlockTree;
  readonly matching: RecordMatching;
}

/**
 * The files of an import share a datastore, so that their records are matched all at once: none takes the block of
 * another. Blocks that none of several files explains belong to none.
 */
export function splitByFile(inventories: readonly SourceInventory[], tree: BlockTree): SourceFile[] {
  const [first, second] = inventories;
  if (!first) return [];
  if (!second) return [{ inventory: first, tree, matching: matchInventory(first, tree) }];
  const records = inventories.flatMap((inventory) => inventory.records);
  const { matched } = matchRecordsToRoots(records, tree, dirname(first.filePath));
  const pairOf = new Map(matched.map((pair) => [pair.record, pair]));
  return inventories.map((inventory) => {
    const pairs = inventory.records.flatMap((record) => pairOf.get(record) ?? []);
    const roots = pairs.map(({ block }) => block);
    return {
      inventory,
      tree: { ...tree, roots, all: roots.flatMap(blocksOf) },
      matching: {
        matched: pairs,
        unmatchedRecords: inventory.records.filter((record) => !pairOf.has(record)),
        unmatchedBlocks: [],
      },
    };
  });
}
