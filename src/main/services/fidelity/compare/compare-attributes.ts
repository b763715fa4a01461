/*
 * Checks which attributes of the source's records can be found again in the metadata of their
 * blocks. Each matched record is compared by itself, then the counts of all are pooled into one
 * score, and each record with a loss gives one issue. An attribute is looked up by name first, and
 * by its value alone only if no place knows the name.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { type Comparator, matchInventory, shareOf, withoutPairs } from "./comparator.ts";
import { isSameValue } from "./is-same-value.ts";
import type { MatchedRecord } from "./match-records-to-roots.ts";
import { originalOf, propertiesOf, recordIn } from "./read-metadata.ts";

const DIMENSION = "attributes";
/**
 * Reaching it is enough: 9 of 10 attributes pass.
 */
const PASSING_SCORE = 0.9;

/** The text of a record has its own comparison, and the others were counted by us, not told by the source. */
const NO_ATTRIBUTES: ReadonlySet<string> = new Set(["_rawContent", "messageCounts", "resourcesByMime"]);

/**
 * The records are matched here only if the caller hasn't done so already.
 */
export const compareAttributes: Comparator = (
  inventory,
  tree,
  { matched } = matchInventory(inventory, tree),
) => {
  if (matched.length === 0) {
    return withoutPairs(DIMENSION, "attributes", { totalAttributes: 0, foundAttributes: 0 });
  }
  const records = matched.map(compareRecord);
  const totalAttributes = records.reduce((sum, { sourceAttributes }) => sum + sourceAttributes, 0);
  const foundAttributes = records.reduce((sum, record) => sum + record.foundAttributes, 0);
  // Records with many attributes weigh more. One with 1 of 2 found and one with 8 of 8 give 9 /
  // 10, not the mean of 0.75. If no record tells an attribute, the score is 1.
  const score = shareOf(foundAttributes, totalAttributes);
  return {
    score,
    passed: score >= PASSING_SCORE,
    detail: { matchedRecords: matched.length, totalAttributes, foundAttributes, records },
    issues: records.flatMap(describeLoss),
  };
};

type AttributeComparison = ReturnType<typeof compareRecord>;

function compareRecord({ record: { title, attributes }, block }: MatchedRecord) {
  // Null, undefined and empty text count as not told, so their absence is no loss. False and 0 do
  // count.
  const told = Object.entries(attributes).filter(
    ([key, value]) => value != null && value !== "" && !NO_ATTRIBUTES.has(key),
  );
  const missingAttributes = told
    .filter(([key, value]) => !holdsAttribute(block, key, value))
    .map(([key]) => key);
  const sourceAttributes = told.length;
  return {
    title,
    sourceAttributes,
    foundAttributes: sourceAttributes - missingAttributes.length,
    missingAttributes,
  };
}

function describeLoss(comparison: AttributeComparison): FidelityIssue[] {
  const { title, sourceAttributes, foundAttributes, missingAttributes } = comparison;
  if (missingAttributes.length === 0) return [];
  // Exactly half isn't grave yet: 2 missing of 4 are "medium", 3 of 4 are "high".
  const isGrave = missingAttributes.length > sourceAttributes / 2;
  return [
    {
      severity: isGrave ? "high" : "medium",
      dimension: DIMENSION,
      record: title,
      expected: sourceAttributes,
      actual: foundAttributes,
      description: `Missing attributes for "${title}": ${missingAttributes.join(", ")}`,
    },
  ];
}

/** The first place that knows the attribute decides. Where none does, it may have got another name. */
function holdsAttribute(block: BlockTreeNode, key: string, value: unknown): boolean {
  const original = originalOf(block);
  // Ordered by precedence. A differing value in an earlier place isn't made good by a fitting one
  // in a later place.
  const places = [recordIn(original, "noteAttributes"), original, propertiesOf(block), block.metadata];
  const stored = places.map((place) => findNamed(place, key)).find((found) => found !== undefined);
  // "false" stands everywhere.
  return stored === undefined
    ? typeof value !== "boolean" && holdsValue(block.metadata, value)
    : isSameValue(value, stored);
}

/** "isArchived" may be called "is_archived". */
function findNamed(place: PlainRecord, key: string): unknown {
  // The exact name goes before a similar one, which matters where a place has both spellings.
  if (place[key] !== undefined) return place[key];
  const wanted = spell(key);
  return Object.entries(place).find(([name]) => spell(name) === wanted)?.[1];
}

/**
 * Makes "isArchived" and "is_archived" both "isarchived".
 */
const spell = (name: string): string => name.replaceAll("_", "").toLowerCase();

/**
 * Searches nested lists and records with a list of its own instead of recursion. Only the values
 * at the ends are compared, and one that fits is enough, whatever its name.
 */
function holdsValue(metadata: PlainRecord, wanted: unknown): boolean {
  const waiting: unknown[] = [metadata];
  while (waiting.length > 0) {
    const value = waiting.pop();
    if (Array.isArray(value) || isRecord(value)) waiting.push(...Object.values(value));
    else if (isSameValue(wanted, value)) return true;
  }
  return false;
}
