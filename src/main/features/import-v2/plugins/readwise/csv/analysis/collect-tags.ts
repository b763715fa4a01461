import { parseTags } from "../../../../shared/vocabulary/source-tags.ts";
import { bookKeyOf, type ReadwiseRow } from "../readwise-row.ts";
import { type CountMap, countEach, sumOf } from "./count-map.ts";

/** Colours that the service takes for tags of a highlight. */
const COLOR_NAMES = ["yellow", "blue", "pink", "orange", "green", "purple", "red"];

export interface TagsAnalysis {
  readonly totalHighlightTagInstances: number;
  readonly uniqueHighlightTagCount: number;
  readonly highlightTagCounts: CountMap;
  readonly sourcesWithHighlightTags: number;
  readonly totalDocumentTagInstances: number;
  readonly uniqueDocumentTagCount: number;
  readonly documentTagCounts: CountMap;
  readonly sourcesWithDocumentTags: number;
  readonly sourcesWithNoTags: number;
  readonly colorTagCount: number;
}

export function collectTags(rows: readonly ReadwiseRow[], sourceCount: number): TagsAnalysis {
  const ofHighlights = countTags(rows, "Tags");
  const ofDocuments = countTags(rows, "Document tags");
  const tagged = new Set([...ofHighlights.sources, ...ofDocuments.sources]);
  const colorTagCounts = Object.entries(ofHighlights.counts).filter(([tag]) =>
    COLOR_NAMES.includes(tag.toLowerCase()),
  );
  return {
    totalHighlightTagInstances: sumOf(ofHighlights.counts),
    uniqueHighlightTagCount: Object.keys(ofHighlights.counts).length,
    highlightTagCounts: ofHighlights.counts,
    sourcesWithHighlightTags: ofHighlights.sources.size,
    totalDocumentTagInstances: sumOf(ofDocuments.counts),
    uniqueDocumentTagCount: Object.keys(ofDocuments.counts).length,
    documentTagCounts: ofDocuments.counts,
    sourcesWithDocumentTags: ofDocuments.sources.size,
    sourcesWithNoTags: sourceCount - tagged.size,
    colorTagCount: sumOf(Object.fromEntries(colorTagCounts)),
  };
}

function countTags(rows: readonly ReadwiseRow[], column: "Tags" | "Document tags") {
  const tagged = rows.filter((row) => parseTags(row[column]).length > 0);
  return {
    counts: countEach(tagged.flatMap((row) => parseTags(row[column]))),
    sources: new Set(tagged.map(bookKeyOf)),
  };
}
