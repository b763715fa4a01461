/*
 * Scores whether the files of the source arrived, in two ways that are then mixed. One goes by
 * matched pairs and asks whether each record still shows its own number of files; the other sets
 * the total of the whole tree against that of the source. Both return a partial score with issues,
 * and the issues are joined in that order.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import type { SourceInventory } from "../inventory/source-inventory.ts";
import type { BlockTree } from "../vault/block-tree.ts";
import { type Comparator, matchInventory, shareOf } from "./comparator.ts";
import { findRecordBlocks } from "./find-record-blocks.ts";
import type { RecordMatching } from "./match-records-to-roots.ts";
import { mediaFilesIn } from "./media-files.ts";

const DIMENSION = "resourceExtraction";
/**
 * Must add up to 1 with BINARY_WEIGHT, or the mixed score would leave the range from 0 to 1 that
 * PASSING_SCORE expects.
 */
const REFERENCE_WEIGHT = 0.4;
const BINARY_WEIGHT = 0.6;
const PASSING_SCORE = 0.95;

interface PartialScore {
  readonly score: number;
  readonly issues: readonly FidelityIssue[];
}

export const compareResources: Comparator = (inventory, tree, matching = matchInventory(inventory, tree)) => {
  const references = compareReferences(inventory, matching);
  const binaries = compareBinaries(inventory, tree);
  // References at 0.9 with complete binaries give 0.96 and pass; the other way round it is 0.94
  // and fails.
  const score = references.score * REFERENCE_WEIGHT + binaries.score * BINARY_WEIGHT;
  const { total, byMimeType, estimatedBinaryBytes } = inventory.resources;
  return {
    score,
    passed: score >= PASSING_SCORE,
    detail: {
      referenceScore: references.score,
      binaryScore: binaries.score,
      combinedScore: score,
      sourceResourceCount: total,
      sourceByMimeType: byMimeType,
      estimatedBinaryBytes,
    },
    issues: [...references.issues, ...binaries.issues],
  };
};

/** Whether each record still shows as many files as in the source. */
function compareReferences({ resources }: SourceInventory, { matched }: RecordMatching): PartialScore {
  // Without pairs no record can be checked, so the score is full only if the source had no files
  // to lose.
  if (matched.length === 0) return { score: resources.total === 0 ? 1 : 0, issues: [] };
  const issues: FidelityIssue[] = [];
  let expected = 0;
  let found = 0;
  for (const { record, block } of matched) {
    if (record.resourceCount === 0) continue;
    // Capped for each record, so 5 files where 2 were expected count as 2 and can't hide a loss in
    // another record.
    const actual = Math.min(mediaFilesIn(block).length, record.resourceCount);
    expected += record.resourceCount;
    found += actual;
    if (actual === record.resourceCount) continue;
    issues.push({
      severity: "medium",
      dimension: DIMENSION,
      record: record.title,
      expected: record.resourceCount,
      actual,
      description: `Resource reference loss in "${record.title}": ${record.resourceCount} source -> ${actual} block`,
    });
  }
  return { score: shareOf(found, expected), issues };
}

/** Whether the vault has as many files as the source. */
function compareBinaries({ resources: { total } }: SourceInventory, tree: BlockTree): PartialScore {
  if (total === 0) return { score: 1, issues: [] };
  // Takes in every record block, matched or not, and without a cap for each. Files that sit in the
  // wrong record therefore count here, though not in compareReferences.
  const found = findRecordBlocks(tree).reduce((sum, record) => sum + mediaFilesIn(record).length, 0);
  // A surplus ends here with a full score, so the division below stays under 1.
  if (found >= total) return { score: 1, issues: [] };
  return {
    score: found / total,
    issues: [
      {
        severity: found === 0 ? "critical" : "high",
        dimension: DIMENSION,
        expected: total,
        actual: found,
        description: `Binary resource count mismatch: ${total} source -> ${found} detected in blocks`,
      },
    ],
  };
}
