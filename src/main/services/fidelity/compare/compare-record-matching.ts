/*
 * Reports which source records found a root block and which root blocks belong to no record. The
 * pairing is done by matchInventory or handed in by the caller; here it is only counted and
 * described. A lost record is critical and lowers the score, a foreign block is a low issue.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import type { SourceRecord } from "../inventory/source-inventory.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { type Comparator, matchInventory, shareOf } from "./comparator.ts";
import { firstText, originalOf } from "./read-metadata.ts";

const DIMENSION = "recordMatching";

/**
 * The default is worked out only when no matching is passed, so a caller with several comparisons
 * can share one.
 */
export const compareRecordMatching: Comparator = (
  inventory,
  tree,
  matching = matchInventory(inventory, tree),
) => {
  const { matched, unmatchedRecords, unmatchedBlocks } = matching;
  const total = inventory.records.length;
  // Foreign blocks don't enter the score: 10 of 10 records matched beside 3 foreign blocks still
  // passes, with 3 low issues.
  const score = shareOf(matched.length, total);
  return {
    score,
    passed: score >= 1,
    detail: {
      total,
      matched: matched.length,
      unmatchedRecords: unmatchedRecords.length,
      unmatchedBlocks: unmatchedBlocks.length,
      matchedPairs: matched.map(({ record, block: { block } }) => ({
        recordTitle: record.title,
        blockId: block._id,
        blockSourceUid: block.source_uid,
      })),
    },
    issues: [...unmatchedRecords.map(describeLostRecord), ...unmatchedBlocks.map(describeForeignBlock)],
  };
};

const describeLostRecord = ({ title }: SourceRecord): FidelityIssue => ({
  severity: "critical",
  dimension: DIMENSION,
  record: title,
  expected: title,
  description: `Source record "${title}" has no matching root block`,
});

function describeForeignBlock(node: BlockTreeNode): FidelityIssue {
  const label = firstText(originalOf(node).title, node.block.source_uid) ?? "";
  return {
    severity: "low",
    dimension: DIMENSION,
    record: label,
    actual: label,
    description: `Root block "${label}" has no matching source record`,
  };
}
