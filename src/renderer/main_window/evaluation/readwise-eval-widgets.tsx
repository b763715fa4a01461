import { SourceReport } from "./source-report.tsx";

/** Highlights and documents of Readwise. */
export default function ReadwiseEvalWidgets() {
  return (
    <SourceReport
      total="totalHighlights"
      arriveAs="Highlight"
      flaws={[
        ["dataQuality.emptyHighlightCount", "highlight has no text", "highlights have no text"],
        ["temporal.missingDateCount", "highlight has no date", "highlights have no date"],
      ]}
      span={["temporal.earliestHighlighted", "temporal.latestHighlighted"]}
      growth={["Highlights", "temporal.highlightsByMonth"]}
      facts={[
        ["Books and articles", "totalSources"],
        ["Authors", "sourceTypes.uniqueAuthorCount"],
        ["Highlights with notes", "annotations.highlightsWithNotes"],
        ["Tags", "tags.uniqueHighlightTagCount"],
        ["Repeated highlights", "dataQuality.duplicateHighlightCount"],
      ]}
      rankings={[
        ["Authors", "sourceTypes.topAuthorsByHighlightCount"],
        ["Kinds", "sourceTypes.highlightsByInferredType"],
      ]}
    />
  );
}
