/*
 * Describes a Readwise import to SourceReport, with highlights as the entries that are counted and
 * compared; the books and articles they come from are only a fact beside them.
 */
import { SourceReport } from "./source-report.tsx";

/**
 * Keys are the types as the importer writes them. Ranking shows a key without a name here as it
 * stands.
 */
const SOURCE_TYPES = {
  article: "Articles",
  document: "Books and documents",
  podcast: "Podcasts",
  "research-paper": "Research papers",
  tweet: "Posts",
  video: "Videos",
};

/** Highlights and documents of Readwise. */
export default function ReadwiseEvalWidgets() {
  // The list of authors holds only the top ones, so `of` points to the count of them all.
  return (
    <SourceReport
      total="totalHighlights"
      arrived="blocksByEntityType.Highlight"
      span={["temporal.earliestHighlighted", "temporal.latestHighlighted"]}
      growth={["Highlights", "temporal.highlightsByMonth"]}
      facts={[
        ["Books and articles", "totalSources"],
        ["Authors", "sourceTypes.uniqueAuthorCount"],
        ["Highlights with notes", "annotations.highlightsWithNotes"],
        ["Tags", "tags.uniqueHighlightTagCount"],
        ["Repeated highlights", "dataQuality.duplicateHighlightCount"],
        ["Empty highlights", "dataQuality.emptyHighlightCount"],
        ["Highlights without a date", "temporal.missingDateCount"],
      ]}
      rankings={[
        ["Authors", "sourceTypes.topAuthorsByHighlightCount", { of: "sourceTypes.uniqueAuthorCount" }],
        ["Kinds", "sourceTypes.highlightsByInferredType", { names: SOURCE_TYPES }],
      ]}
    />
  );
}
