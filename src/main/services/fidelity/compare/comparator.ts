import type { DimensionResult } from "../../../../../shared/fidelity/dimension-result.ts";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import type { BlockTree } from "../vault/block-tree.ts";
import { matchRecordsToRoots, type RecordMatching } from "./match-records-to-roots.ts";

/** Measures one thing that an import should preserve. Finding out which block is whose takes time, so that it can be given. */
export type Comparator = (
  inventory: SourceInventory,
  tree: BlockTree,
  matching?: RecordMatching,
) => DimensionResult;

export const matchInventory = ({ records, filePath }: SourceInventory, tree: BlockTree): RecordMatching =>
  matchRecordsToRoots(records, tree, filePath);

/** What there is of nothing is complete. */
export const shareOf = (part: number, whole: number): number => (whole === 0 ? 1 : part / whole);

/** Nothing can be said of a dimension when no record of the source was found in the vault. */
export function withoutPairs(
  dimension: string,
  whatWasCompared: string,
  counts: DimensionResult["detail"] = {},
): DimensionResult {
  const description = `No matched records to compare ${whatWasCompared}`;
  return {
    score: 0,
    passed: false,
    detail: { matchedRecords: 0, ...counts, records: [] },
    issues: [{ severity: "critical", dimension, description }],
  };
}
