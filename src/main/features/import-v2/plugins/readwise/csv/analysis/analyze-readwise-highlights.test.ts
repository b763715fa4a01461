import { expect, it } from "vitest";
import { groupByBook, type ReadwiseRow } from "../readwise-row.ts";
import { analyzeReadwiseHighlights } from "./analyze-readwise-highlights.ts";
import { mergeReadwiseAnalyses } from "./merge-readwise-analyses.ts";

const analyze = (...rows: ReadwiseRow[]) =>
  analyzeReadwiseHighlights(rows, groupByBook(rows), { fileName: "export.csv", fileSizeBytes: 10 });

const row = (title: string, more: ReadwiseRow = {}): ReadwiseRow => ({
  Highlight: "Text",
  "Book Title": title,
  "Book Author": `Author of ${title}`,
  ...more,
});

it("counts what a table holds", () => {
  const { temporal, tags, annotations, locations, dataQuality, highlightStructure } = analyze(
    row("A", {
      "Highlighted at": "2023-12-31T23:30:00Z",
      Tags: "blue, x",
      "Document tags": "d",
      Note: " Yes ",
    }),
    row("A", { "Highlighted at": "2024-01-01T00:10:00Z", "Document tags": "d", "Location Type": "page" }),
    row("B", { "Highlighted at": "soon", Color: " Yellow", Location: "3", Highlight: "" }),
  );
  expect(temporal).toMatchObject({
    highlightsByYear: { 2023: 1, 2024: 1 },
    activeMonthCount: 2,
    dateSpanDays: 0,
    missingDateCount: 1,
  });
  expect(tags).toMatchObject({
    highlightTagCounts: { blue: 1, x: 1 },
    colorTagCount: 1,
    sourcesWithNoTags: 1,
    totalDocumentTagInstances: 2,
    uniqueDocumentTagCount: 1,
  });
  expect(annotations).toMatchObject({
    byVariant: { annotated: 1, plain: 1, colored: 1 },
    byColor: { yellow: 1 },
    perNoteTextLengths: [3],
  });
  expect(locations).toMatchObject({ byLocationType: { none: 2, page: 1 }, highlightsWithLocation: 1 });
  expect(dataQuality).toEqual({
    emptyHighlightCount: 1,
    invalidDateCount: 1,
    singleHighlightSourceCount: 1,
    untaggedHighlightCount: 1,
    sourcesWithoutAuthor: 0,
    locationTypeMismatchCount: 1,
    duplicateHighlightCount: 1,
  });
  expect(highlightStructure).toMatchObject({
    perSourceHighlightCounts: [2, 1],
    perHighlightTextLengths: [4, 4, 0],
  });
});

it("has nothing to say of an empty table", () => {
  const { totalHighlights, temporal, annotations } = analyze();
  expect([totalHighlights, temporal.dateSpanDays]).toEqual([0, 0]);
  expect(temporal).not.toHaveProperty("earliestHighlighted");
  expect(annotations).not.toHaveProperty("noteLengthStats");
});

it("adds up several tables", () => {
  const one = analyze(row("A", { "Highlighted at": "2024-01-01", Tags: "x", Note: "Yes" }));
  const other = analyze(row("B", { "Highlighted at": "2024-03-01", Tags: "x,y" }), row("B"));
  expect(mergeReadwiseAnalyses([one])).toBe(one);
  expect(mergeReadwiseAnalyses([one, other])).toMatchObject({
    totalHighlights: 3,
    totalSources: 2,
    export: { fileCount: 2, totalFileSizeBytes: 20 },
    temporal: { dateSpanDays: 60, activeMonthCount: 2 },
    sourceTypes: { byInferredType: { article: 2 }, topAuthorsByHighlightCount: { "Author of B": 2 } },
    highlightStructure: { perSourceHighlightCounts: [1, 2], highlightsPerSourceStats: { max: 2 } },
    annotations: { perNoteTextLengths: [3], highlightsWithNotes: 1 },
    tags: { highlightTagCounts: { x: 2, y: 1 }, uniqueHighlightTagCount: 2 },
  });
  expect(() => mergeReadwiseAnalyses([])).toThrow("at least one analysis is required");
});
