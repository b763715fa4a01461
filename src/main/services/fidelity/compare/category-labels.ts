/*
 * Turns the score of a category into a short sentence for the user. Where a dimension's details
 * hold counts, most labels are built from those, and the score with its thresholds decides the
 * wording otherwise. Totals of the source, where a label takes them, can replace or complement the
 * counts of a dimension.
 */
import type { FidelityUserCategory } from "../../../../../shared/fidelity/category-summary.ts";
import type { DimensionId, DimensionMap } from "../../../../../shared/fidelity/dimension-result.ts";

/** What is known of the source as a whole. It goes before what single dimensions tell. */
export interface FidelitySourceTotals {
  readonly totalRecords?: number;
  readonly matchedRecords?: number;
  readonly totalSourceTags?: number;
  readonly totalSourceResources?: number;
}

type Label = (score: number, dimensions: DimensionMap, totals: FidelitySourceTotals) => string;

/**
 * Lower bounds that belong to their step: a score of exactly 0.95 is excellent, one of 0.8 is
 * good.
 */
const EXCELLENT = 0.95;
const GOOD = 0.8;
const FAIR = 0.5;

export function contentCategoryLabel(score: number, dimensions: DimensionMap): string {
  // A dimension that wasn't measured counts as 1, so it can't be the one that is blamed below.
  const scoreOf = (id: DimensionId) => dimensions[id]?.score ?? 1;
  const flags = scoreOf("propertyFlags");
  const attributes = scoreOf("attributes");
  const text = scoreOf("textPreservation");
  // Blames the flags only if they are what made the score. They win a tie with the attributes, but
  // not with the text. Flags 0.7, attributes 0.9, text 1 and a score of 0.7 give "Content flags
  // need review".
  if (flags <= attributes && flags < text && flags === score) {
    return score >= GOOD ? "Content flags mostly correct" : "Content flags need review";
  }
  // The attributes have to be lower than both others. In a tie with the text, the text is told.
  if (attributes < text && attributes < flags && attributes === score) {
    return score >= GOOD ? "Source attributes mostly preserved" : "Source attributes missing";
  }
  if (score >= EXCELLENT) return "Text content fully preserved";
  const averageRatio = countIn(dimensions, "textPreservation", "averageRatio");
  // A ratio of 0.874 is shown as 87%.
  if (averageRatio !== undefined) return `${Math.round(averageRatio * 100)}% text preservation`;
  return score >= GOOD ? "Text content mostly preserved" : "Significant text content loss";
}

export function tagsCategoryLabel(
  score: number,
  dimensions: DimensionMap,
  { totalSourceTags = 0 }: FidelitySourceTotals = {},
): string {
  const matched = countIn(dimensions, "tags", "matchedRecords");
  const correct = countIn(dimensions, "tags", "correctRecords");
  // An unknown count is undefined and not 0, so a missing dimension doesn't pass for a source
  // without tags.
  if (matched === 0 && totalSourceTags === 0) return "No tags in source";
  if (matched !== undefined && correct !== undefined) {
    return correct === matched ? "All tags preserved" : `Tags correct for ${correct} of ${matched} records`;
  }
  if (score >= EXCELLENT) return "Tags fully preserved";
  return score >= GOOD ? "Tags mostly preserved" : "Tag preservation issues";
}

/** "All" is only said where nothing is missing, however good the score. */
export const CATEGORY_LABELS: Readonly<Record<FidelityUserCategory, Label>> = {
  Records: labelRecords,
  Content: contentCategoryLabel,
  Formatting: labelFormatting,
  Dates: labelDates,
  Tags: tagsCategoryLabel,
  Media: labelMedia,
};

function labelRecords(score: number, dimensions: DimensionMap, totals: FidelitySourceTotals): string {
  // A total of 0 that was handed in is kept, as only null and undefined fall through to the
  // dimension.
  const total = totals.totalRecords ?? countIn(dimensions, "recordMatching", "total") ?? 0;
  const matched = totals.matchedRecords ?? countIn(dimensions, "recordMatching", "matched") ?? 0;
  if (total === 0) return "No records in source";
  // Both conditions are needed: with a score of 0.96 and 48 of 50 matched, the label still says
  // "48 of 50 records imported".
  return score >= EXCELLENT && matched === total
    ? `All ${total} records imported`
    : `${matched} of ${total} records imported`;
}

function labelFormatting(score: number): string {
  if (score >= EXCELLENT) return "Formatting fully preserved";
  if (score >= GOOD) return "Formatting mostly preserved";
  return score >= FAIR ? "Some formatting lost" : "Significant formatting loss";
}

function labelDates(score: number, dimensions: DimensionMap): string {
  const checked = countIn(dimensions, "timestamps", "checked");
  const correct = countIn(dimensions, "timestamps", "correct");
  // Only a pair of counts makes a sentence with numbers. With one of them missing, the score
  // decides.
  if (checked !== undefined && correct !== undefined) {
    return correct === checked
      ? `All ${checked} timestamps preserved`
      : `${correct} of ${checked} timestamps correct`;
  }
  if (score >= EXCELLENT) return "Dates fully preserved";
  return score >= GOOD ? "Dates mostly preserved" : "Date accuracy issues detected";
}

function labelMedia(score: number, dimensions: DimensionMap, totals: FidelitySourceTotals): string {
  const total =
    totals.totalSourceResources ?? countIn(dimensions, "resourceExtraction", "sourceResourceCount") ?? 0;
  if (total === 0) return "No media in source";
  // Takes a full score, not just an excellent one: 0.99 is told as "Some resources extracted".
  if (score === 1) return `All ${total} resources extracted`;
  return score >= FAIR ? "Some resources extracted" : "Resource extraction incomplete";
}

/** Results that were put together from several files have no such counts. */
function countIn(dimensions: DimensionMap, dimension: DimensionId, name: string): number | undefined {
  // Details hold other things than numbers too, such as lists of records. Those count as unknown.
  const count = dimensions[dimension]?.detail[name];
  return typeof count === "number" ? count : undefined;
}
