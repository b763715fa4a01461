import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { countsOf, firstOf, sumWithin } from "./count-rules.ts";
import { takeAnyAnalysis } from "./find-source.ts";
import { warnOf } from "./warn-of.ts";

export const MARKDOWN_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("markdown"),
  displayName: "Markdown",
  summary: "Compares Markdown files with the documents in the vault.",
  sourceInventoryUnavailableCode: "MARKDOWN_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Markdown evaluator needs source counts for files, headings, links, images, and frontmatter.",
  findSource: takeAnyAnalysis,
  categories: [
    category("files", "Files", "files", firstOf("totalFiles", "export.fileCount"), "documents"),
    category(
      "headings",
      "Headings",
      "headings of all levels",
      sumWithin("contentStructure.headingsByLevel"),
      "headings",
    ),
    // The source counts links between notes, too, which the vault keeps in the text alone.
    category("links", "Links", "links", firstOf("contentFeatures.totalLinks"), "links", "unsupported"),
    category("images", "Images", "pictures", firstOf("contentFeatures.totalImages"), "resourceLike"),
    category(
      "frontmatter",
      "Frontmatter",
      "files with frontmatter",
      firstOf("frontmatter.filesWithFrontmatter"),
      "frontmatter",
      "optional",
    ),
  ],
  caveats: (analysis) =>
    warnOf(
      "MARKDOWN_INVALID_FRONTMATTER",
      "Some Markdown files had frontmatter that could not be parsed as YAML.",
      { invalidFrontmatterCount: countsOf(analysis)("frontmatter.invalidFrontmatterCount") },
      "informational",
    ),
});
