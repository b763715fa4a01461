/*
 * Counts the nodes, words, links and pictures of a mail in one walk over its tree, which it only
 * reads. From these counts and the problems of the run it works out scores. Complexity lies
 * between 0 and 1, the other scores between 0 and 100.
 */
import type { Root, RootContent } from "hast";
import { countWords } from "../../../../../libs/count-words.ts";
import type { ContentMetrics, QualityMetrics } from "./email-metadata.ts";

/** The number of nodes from which on a mail counts as fully complex. */
const COMPLEX_NODES = 1000;

export interface MeasuredContent {
  readonly contentMetrics: ContentMetrics;
  readonly qualityMetrics: QualityMetrics;
}

export function measureContent(tree: Root, problems: RunProblems): MeasuredContent {
  const counts = countNodes(tree);
  // Serves only to work out a share below, and is kept out of the metrics that are handed on.
  const { imagesWithAlt, ...content } = counts;
  // Two errors and three warnings give a structure score of 100 - 20 - 15 = 65. Without pictures
  // the accessibility is 100, as a division by zero would give NaN.
  return {
    contentMetrics: { ...content, complexityScore: Math.min(1, content.totalNodes / COMPLEX_NODES) },
    qualityMetrics: {
      structureScore: Math.max(0, 100 - 10 * problems.errors.length - 5 * problems.warnings.length),
      accessibilityScore: content.imageCount === 0 ? 100 : (100 * imagesWithAlt) / content.imageCount,
      completenessScore: content.wordCount > 0 ? 100 : 50,
      securityScore: Math.max(
        0,
        100 - 20 * problems.errors.filter((text) => text.includes("security")).length,
      ),
    },
  };
}

export interface RunProblems {
  readonly warnings: readonly string[];
  readonly errors: readonly string[];
}

function countNodes(tree: Root) {
  const counts = {
    totalNodes: 0,
    textNodes: 0,
    elementNodes: 0,
    linkCount: 0,
    imageCount: 0,
    wordCount: 0,
    imagesWithAlt: 0,
  };
  // The root itself is not counted, only what lies below it.
  const count = (node: RootContent): void => {
    counts.totalNodes += 1;
    if (node.type === "text") {
      counts.textNodes += 1;
      counts.wordCount += countWords(node.value);
    }
    // Comments and the like add to the total alone.
    if (node.type !== "element") return;
    counts.elementNodes += 1;
    if (node.tagName === "a") counts.linkCount += 1;
    if (node.tagName === "img") {
      counts.imageCount += 1;
      // An empty alt text counts as none.
      if (node.properties.alt) counts.imagesWithAlt += 1;
    }
    node.children.forEach(count);
  };
  tree.children.forEach(count);
  return counts;
}
