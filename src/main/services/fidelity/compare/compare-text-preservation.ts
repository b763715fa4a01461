/*
 * Measures how much of each matched record's text is still in its block. Both sides are stripped
 * of markup and compared by compareTexts, whose ratio is turned into a score and averaged over the
 * records that have source text. Ratios also decide the issues, while the overlap is only
 * reported.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import { type Comparator, matchInventory, shareOf, withoutPairs } from "./comparator.ts";
import { compareTexts } from "./compare-texts.ts";
import type { MatchedRecord } from "./match-records-to-roots.ts";
import { readRecordText } from "./read-record-text.ts";
import { stripMarkup } from "./strip-markup.ts";

const DIMENSION = "textPreservation";
const PASSING_SCORE = 0.95;
/**
 * Stricter than PASSING_SCORE: a record at 0.97 gets an issue though the dimension may pass.
 */
const LOSS_BELOW = 1;
/** Short texts may well be repeated by chance. */
const GROWTH_ABOVE = 1.9;

export const compareTextPreservation: Comparator = (
  inventory,
  tree,
  { matched } = matchInventory(inventory, tree),
) => {
  if (matched.length === 0) return withoutPairs(DIMENSION, "text preservation");
  const records = matched.map(measureRecord);
  // Records without source text would come out with a ratio of 1 and lift the average, so they are
  // only counted as skipped.
  const scored = records.filter(({ sourceChars }) => sourceChars > 0);
  const score = shareOf(
    sumOf(scored, ({ ratio }) => scoreOf(ratio)),
    scored.length,
  );
  return {
    score,
    passed: score >= PASSING_SCORE,
    detail: {
      matchedRecords: matched.length,
      scoredRecords: scored.length,
      skippedEmptySource: records.length - scored.length,
      averageRatio: sumOf(scored, ({ ratio }) => ratio) / (scored.length || 1),
      averageOverlap: sumOf(scored, ({ overlap }) => overlap) / (scored.length || 1),
      records,
    },
    issues: scored.flatMap(describeChange),
  };
};

type RecordMeasure = ReturnType<typeof measureRecord>;

/**
 * The two lengths include blanks and signs, while ratio goes by words alone, so dividing one
 * length by the other doesn't give the ratio.
 */
function measureRecord({ record, block }: MatchedRecord) {
  const source = stripMarkup(record.attributes._rawContent);
  const blocks = stripMarkup(readRecordText(block));
  return {
    title: record.title,
    sourceChars: source.length,
    blockChars: blocks.length,
    ...compareTexts(source, blocks),
  };
}

/**
 * Growth up to 1.9 costs nothing. Beyond that the score is the inverse, so a text that is there
 * twice, with ratio 2, scores 0.5.
 */
function scoreOf(ratio: number): number {
  if (ratio <= 1) return ratio;
  return ratio > GROWTH_ABOVE ? 1 / ratio : 1;
}

function describeChange({ title, sourceChars, blockChars, ratio, overlap }: RecordMeasure): FidelityIssue[] {
  const isLoss = ratio < LOSS_BELOW;
  if (!isLoss && ratio <= GROWTH_ABOVE) return [];
  // Growth gets this far only above 1.9, so it is always high. A loss is high below 0.8 and medium
  // from there up to 1.
  const isGrave = ratio < 0.8 || ratio > 1.5;
  const measured = `ratio ${ratio.toFixed(3)}, overlap ${(overlap * 100).toFixed(1)}%`;
  return [
    {
      severity: isGrave ? "high" : "medium",
      dimension: DIMENSION,
      record: title,
      expected: sourceChars,
      actual: blockChars,
      description: `Text ${isLoss ? "loss" : "growth"} in "${title}": ${measured}`,
    },
  ];
}

const sumOf = <Item>(items: readonly Item[], getValue: (item: Item) => number): number =>
  items.reduce((sum, item) => sum + getValue(item), 0);
