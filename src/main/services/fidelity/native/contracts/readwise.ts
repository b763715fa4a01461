import { defineNativeEvaluator } from "../define-native-evaluator.ts";
import { category, evaluatorOf } from "./category.ts";
import { type CountRule, countNames, countsOf, firstOf, sumOf } from "./count-rules.ts";
import { warnOf } from "./warn-of.ts";

const TAGS_OF_BOTH = sumOf("tags.uniqueHighlightTagCount", "tags.uniqueDocumentTagCount");

/** Highlights and documents may share a tag, which is one in the vault. */
const TAGS: CountRule = {
  ...TAGS_OF_BOTH,
  sourceCount: (analysis) =>
    countNames(analysis, "tags.highlightTagCounts", "tags.documentTagCounts") ??
    TAGS_OF_BOTH.sourceCount(analysis),
};

export const READWISE_EVALUATOR = defineNativeEvaluator({
  ...evaluatorOf("readwise"),
  summary: "Compares the highlights of an export with those in the vault.",
  sourceInventoryUnavailableCode: "READWISE_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage:
    "The Readwise evaluator needs source counts for sources, highlights, notes, tags, authors, and locations.",
  categories: [
    category(
      "sourceItems",
      "Source Items",
      "books, articles and documents",
      firstOf("totalSources", "sourceItems.totalCount"),
      "sourceItems",
    ),
    category(
      "highlights",
      "Highlights",
      "highlights",
      firstOf("totalHighlights", "highlights.totalCount"),
      "highlights",
    ),
    category(
      "annotations",
      "Annotation Notes",
      "notes on highlights",
      firstOf("annotations.highlightsWithNotes", "notes.totalCount"),
      "annotations",
    ),
    category("tags", "Tags", "tags of highlights and documents", TAGS, "tags"),
    category("authors", "Authors", "authors", firstOf("sourceTypes.uniqueAuthorCount"), "sourceAuthors"),
    category(
      "locations",
      "Highlight Locations",
      "highlights with a location",
      firstOf("locations.highlightsWithLocation"),
      "highlightLocations",
    ),
  ],
  caveats: (analysis) => {
    const count = countsOf(analysis);
    return warnOf(
      "READWISE_SOURCE_QUALITY_WARNINGS",
      "The Readwise source analysis reported empty highlights, invalid dates, duplicate highlights, or location mismatches.",
      {
        emptyHighlights: count("dataQuality.emptyHighlightCount"),
        invalidDates: count("dataQuality.invalidDateCount"),
        duplicates: count("dataQuality.duplicateHighlightCount"),
        locationMismatches: count("dataQuality.locationTypeMismatchCount"),
      },
    );
  },
});
