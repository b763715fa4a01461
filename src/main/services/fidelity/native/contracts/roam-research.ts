import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countSound, countsOf, firstOf, largestOf, sumOf } from "./count-rules.ts";
import { takeAnalysisWith } from "./find-source.ts";

const PAGES = firstOf("totalPages", "pageStructure.totalPages");
const ALL_BLOCKS = firstOf("totalBlocks");
/** In the vault, a block whose parent is gone lies below no other. */
const BLOCKS: CountRule = {
  sourcePaths: ["totalBlocks", "dataQuality.orphanBlockCount"],
  sourceCount: (analysis) =>
    countSound(ALL_BLOCKS.sourceCount(analysis), countsOf(analysis)("dataQuality.orphanBlockCount")),
};
/** Each of them lies below a page or another block. */
const NESTED_BLOCKS: CountRule = {
  ...BLOCKS,
  sourcePaths: [...BLOCKS.sourcePaths, "hierarchy.depthDistribution"],
};
const REFERENCES = sumOf("graphTopology.pageRefCount", "graphTopology.blockRefCount");
const EMBEDS = largestOf("contentFeatures.totalEmbedCount", "contentFeatures.localAssetCount");

export const ROAM_RESEARCH_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("roam-research"),
  displayName: "Roam",
  summary: "Compares the pages of a graph with those in the vault.",
  sourceInventoryUnavailableCode: "ROAM_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Roam evaluator needs source counts for pages, blocks, references, tags, embeds, and hierarchy.",
  findSource: takeAnalysisWith(
    [...PAGES.sourcePaths, ...ALL_BLOCKS.sourcePaths],
    ["graphTopology", "contentFeatures"],
  ),
  categories: [
    category("pages", "Pages", "pages", PAGES, "notes"),
    category("blocks", "Blocks", "blocks", BLOCKS, "blocks"),
    // The vault keeps references, hashtags and embeds in the text, where nothing counts them.
    category("references", "References", "references", REFERENCES, "links", "unsupported"),
    category("tags", "Tags", "hashtags", firstOf("graphTopology.hashtagCount"), "tags", "unsupported"),
    category("embeds", "Embeds", "embeds and local files", EMBEDS, "resourceLike", "unsupported"),
    category("hierarchy", "Hierarchy", "blocks below others", NESTED_BLOCKS, "hierarchyEdges"),
  ],
});
