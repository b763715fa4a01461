/*
 * Scores how many of the components counted in the source turn up again in the block tree. Each
 * category with a count above zero is counted in the tree by its own counter and gets a score from
 * 0 to 1. Those scores are averaged by weight tier, and categories that fall short become issues.
 * Score, detail and issues all come from the same list of comparisons.
 */
import type { DimensionResult, FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import type { ComponentCategory, ComponentInventory } from "../inventory/source-inventory.ts";
import type { BlockTree } from "../vault/block-tree.ts";
import { shareOf } from "./comparator.ts";
import { COMPONENT_COUNTERS, countAllFiles } from "./component-counters.ts";

const PASSING_SCORE = 0.8;
const SHORTFALL_BELOW = 0.95;

type WeightTier = "content" | "reference" | "formatting";

const WEIGHTS: Readonly<Record<WeightTier, number>> = { content: 3, reference: 2, formatting: 1 };

/** A lost note or picture is gone, a lost heading is still a line of text. */
const TIERS: Readonly<Record<ComponentCategory, WeightTier>> = {
  entries: "content",
  images: "content",
  videos: "content",
  audio: "content",
  attachments: "content",
  links: "reference",
  tables: "reference",
  code_blocks: "reference",
  tags: "reference",
  lists: "formatting",
  headings: "formatting",
  mentions: "formatting",
};

/** Nothing when the source was not counted. */
export function compareComponentInventory(
  components: ComponentInventory | undefined,
  tree: BlockTree,
): DimensionResult | undefined {
  // An undefined inventory becomes an empty list here, so a missing count and an empty one both
  // end in undefined rather than in a score.
  const declared = Object.entries(components ?? {}) as [ComponentCategory, number][];
  if (declared.length === 0) return undefined;
  const categories = declared
    .filter(([, sourceCount]) => sourceCount > 0)
    .map(([category, sourceCount]) => {
      // Without a count of images, the pictures are taken to be among the attachments. If 5
      // attachments are 3 pictures and 2 other files, the usual counter would find only 2 of them.
      const countInBlocks =
        category === "attachments" && components?.images === undefined
          ? countAllFiles
          : COMPONENT_COUNTERS[category];
      const blockCount = countInBlocks(tree);
      // Capped at 1, so a surplus in one category can't make up for a loss in another: 12 blocks
      // for 10 in the source score 1. The filter above keeps zero out of the divisor.
      const score = Math.min(blockCount, sourceCount) / sourceCount;
      return { category, sourceCount, blockCount, score, weightTier: TIERS[category] };
    });
  const weightOf = ({ weightTier }: ComponentComparison) => WEIGHTS[weightTier];
  const reached = categories.reduce((sum, category) => sum + category.score * weightOf(category), 0);
  // With images at 0.5 (weight 3) and headings at 1 (weight 1), 2.5 of 4 is reached: 0.625, which
  // doesn't pass.
  const score = shareOf(
    reached,
    categories.reduce((sum, category) => sum + weightOf(category), 0),
  );
  return {
    score,
    passed: score >= PASSING_SCORE,
    detail: {
      categories,
      declaredCount: declared.length,
      scoredCount: categories.length,
      compositeScore: score,
    },
    issues: categories.flatMap(describeShortfall),
  };
}

interface ComponentComparison {
  readonly category: ComponentCategory;
  readonly sourceCount: number;
  readonly blockCount: number;
  readonly score: number;
  readonly weightTier: WeightTier;
}

function describeShortfall({
  category,
  sourceCount,
  blockCount,
  score,
}: ComponentComparison): FidelityIssue[] {
  // 19 of 20 is still quiet. Below that, nothing found is critical, less than half is high and the
  // rest is medium.
  if (score >= SHORTFALL_BELOW) return [];
  return [
    {
      severity: score === 0 ? "critical" : score < 0.5 ? "high" : "medium",
      dimension: "componentInventory",
      expected: sourceCount,
      actual: blockCount,
      description: `${category}: ${blockCount} of ${sourceCount} (${(score * 100).toFixed(1)}%)`,
    },
  ];
}
