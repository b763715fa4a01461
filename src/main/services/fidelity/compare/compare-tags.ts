/*
 * Compares the tags of each source record with those of its matched block. Tags are gathered from
 * block properties, made distinct and sorted, then checked both ways for missing and extra ones. A
 * record is right only if neither list has an entry, and the score is the share of right records.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { type Comparator, matchInventory, withoutPairs } from "./comparator.ts";
import type { MatchedRecord } from "./match-records-to-roots.ts";
import { listIn, propertiesOf } from "./read-metadata.ts";

const DIMENSION = "tags";

export const compareTags: Comparator = (inventory, tree, { matched } = matchInventory(inventory, tree)) => {
  // Also keeps the division by the number of pairs below from being 0 by 0.
  if (matched.length === 0) return withoutPairs(DIMENSION, "tags", { correctRecords: 0 });
  const records = matched.map(compareRecord);
  const correctRecords = records.filter(({ match }) => match).length;
  // Records count whole: one wrong tag among many makes the record wrong, and 3 right records of 4
  // give 0.75.
  return {
    score: correctRecords / matched.length,
    passed: correctRecords === matched.length,
    detail: { matchedRecords: matched.length, correctRecords, records },
    issues: records.flatMap(describeChanges),
  };
};

/** Those of the record itself and of all below it. */
export const tagsWithin = (record: BlockTreeNode): string[] => sortDistinct(blocksOf(record).flatMap(tagsOf));

/**
 * Reads the node alone, not what is below it. A tag listed under both properties comes out twice,
 * so callers go through sortDistinct.
 */
function tagsOf(node: BlockTreeNode): string[] {
  const properties = propertiesOf(node);
  const tags = [...listIn(properties, "tags"), ...listIn(properties, "hashtags")];
  return tags.filter((tag) => typeof tag === "string");
}

type TagComparison = ReturnType<typeof compareRecord>;

function compareRecord({ record, block }: MatchedRecord) {
  const sourceTags = sortDistinct(record.tags);
  // The tags of a book may be those of its highlights. Others below a record are none of its own.
  const below = new Set(tagsWithin(block));
  // With source tags a and b, a on the block itself and b and c below it, this gives a and b. The
  // c is dropped, so it never shows up as extra.
  const blockTags = sortDistinct([...tagsOf(block), ...sourceTags.filter((tag) => below.has(tag))]);
  // Letter case is ignored in both directions, so "Work" against "work" is neither missing nor
  // extra.
  const missing = without(sourceTags, blockTags);
  const extra = without(blockTags, sourceTags);
  const match = missing.length === 0 && extra.length === 0;
  return { title: record.title, sourceTags, blockTags, match, missing, extra };
}

function describeChanges({ title, sourceTags, blockTags, missing, extra }: TagComparison): FidelityIssue[] {
  const issue = { dimension: DIMENSION, record: title, expected: sourceTags, actual: blockTags };
  const issues: FidelityIssue[] = [];
  // Missing and extra are separate issues, so a renamed tag yields one of each.
  if (missing.length > 0) {
    const description = `Missing tags for "${title}": ${missing.join(", ")}`;
    issues.push({ ...issue, severity: "high", description });
  }
  if (extra.length > 0) {
    const description = `Extra tags for "${title}": ${extra.join(", ")}`;
    issues.push({ ...issue, severity: "medium", description });
  }
  return issues;
}

/**
 * Distinct by exact spelling: "Work" and "work" both stay. The copy made by the Set also means
 * that sort leaves the caller's list as it was.
 */
const sortDistinct = (tags: readonly string[]): string[] => [...new Set(tags)].sort();

/** Importers write hashtags in small letters. */
function without(tags: readonly string[], others: readonly string[]): string[] {
  const known = new Set(others.map((tag) => tag.toLowerCase()));
  return tags.filter((tag) => !known.has(tag.toLowerCase()));
}
