/*
 * Describes a Markdown import to SourceReport by paths: the total, flaws, span and growth are
 * looked up in the importer's own counts, `arrived` in the report's `contentProfile`.
 */
import { SourceReport } from "./source-report.tsx";

/** A folder of Markdown files. */
export default function MarkdownEvalWidgets() {
  // The span is told only if both its times are plausible, and the chart is drawn only from three
  // months on: files from January and February alone give none. A path that leads to no number
  // counts as not known, not as zero.
  return (
    <SourceReport
      total="totalFiles"
      arrived="blocksByEntityType.Document"
      flaws={[
        [
          "dataQuality.encodingIssueCount",
          "document has characters that can’t be read",
          "documents have characters that can’t be read",
        ],
        [
          "frontmatter.invalidFrontmatterCount",
          "document has damaged properties at its top",
          "documents have damaged properties at their top",
        ],
      ]}
      span={["temporal.earliestCreated", "temporal.latestModified"]}
      growth={["Documents", "temporal.filesByMonth"]}
      facts={[
        ["Words", "totalWords"],
        ["Links", "contentFeatures.totalLinks"],
        ["Links between notes", "embeddedResources.totalWikilinks"],
        ["Pictures", "contentFeatures.totalImages"],
        ["Tables", "contentFeatures.totalTables"],
        ["Code blocks", "contentFeatures.totalCodeBlocks"],
        ["Empty documents", "dataQuality.emptyFileCount"],
      ]}
      rankings={[
        ["Properties", "frontmatter.propertyDistribution"],
        ["Tags", "embeddedResources.hashtagDistribution"],
      ]}
    />
  );
}
