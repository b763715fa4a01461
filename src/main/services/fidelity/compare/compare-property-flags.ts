/*
 * Checks the property flags stored on record blocks against what the records hold. Every record
 * block is checked for each entry of FLAG_CHECKS, with two kinds of evidence: the feature is
 * written in the text, or the blocks have it built in. A finding is either "right" or a mismatch,
 * and both count as checks. The score is the share of checks without a mismatch, and each mismatch
 * becomes an issue.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import type { Comparator } from "./comparator.ts";
import { findRecordBlocks } from "./find-record-blocks.ts";
import { mediaFilesIn } from "./media-files.ts";
import { blockTypeOf, firstText, propertiesOf, recordIn } from "./read-metadata.ts";
import { readRecordText } from "./read-record-text.ts";

const DIMENSION = "propertyFlags";

interface FlagCheck {
  readonly flag: string;
  /** How the feature is written in a text. */
  readonly pattern: RegExp;
  /** Whether blocks have it without its being written. */
  readonly isBuiltIn: (record: BlockTreeNode) => boolean;
}

/** The other flags mean something else with each importer. */
const FLAG_CHECKS: readonly FlagCheck[] = [
  {
    flag: "hasImage",
    pattern: /!\[[^[\]\n]*\]\(/,
    isBuiltIn: (record) => mediaFilesIn(record).some(({ kind }) => kind === "image"),
  },
  {
    flag: "hasCodeBlock",
    pattern: /```|<pre\b|<code\b|-en-codeblock/i,
    isBuiltIn: (record) => blocksOf(record).some((node) => blockTypeOf(node) === "code"),
  },
];

interface FlagMismatch {
  readonly flag: string;
  readonly type: "false_negative" | "false_positive";
}

export const comparePropertyFlags: Comparator = (_inventory, tree) => {
  const blocks = findRecordBlocks(tree).map(checkFlags);
  const sumOf = (count: (block: FlaggedBlock) => number) =>
    blocks.reduce((sum, block) => sum + count(block), 0);
  const totalChecks = sumOf(({ checks }) => checks);
  const totalMismatches = sumOf(({ mismatches }) => mismatches);
  // 1 mismatch in 4 checks gives 0.75. Passing takes a score of exactly 1, so a single mismatch
  // fails the dimension, while a tree with nothing to check passes.
  const score = totalChecks === 0 ? 1 : 1 - totalMismatches / totalChecks;
  return {
    score,
    passed: score === 1,
    detail: {
      rootBlocks: blocks.length,
      totalChecks,
      totalMismatches,
      falseNegatives: sumOf(({ falseNegatives }) => falseNegatives.length),
      falsePositives: sumOf(({ falsePositives }) => falsePositives.length),
      blocks: blocks.map(({ flags, ...block }) => block),
    },
    issues: blocks.flatMap(describeMismatches),
  };
};

/**
 * Derived from checkFlags, so a field added there reaches the detail and describeMismatches
 * without a second declaration.
 */
type FlaggedBlock = ReturnType<typeof checkFlags>;

function checkFlags(record: BlockTreeNode) {
  const title = firstText(propertiesOf(record).title, record.block.content, record.block.source_uid) ?? "";
  const flags = recordIn(record.metadata, "propertyFlags");
  // A record without a flags object of its own gets no checks at all, even if blocks below it
  // carry flags. It then weighs nothing in the score.
  const findings = isRecord(record.metadata.propertyFlags) ? compareFlags(record, flags) : [];
  const mismatches = findings.filter((finding) => finding !== "right");
  return {
    title,
    blockId: record.block._id,
    flags,
    checks: findings.length,
    mismatches: mismatches.length,
    falseNegatives: mismatches.filter(({ type }) => type === "false_negative"),
    falsePositives: mismatches.filter(({ type }) => type === "false_positive"),
  };
}

/** A feature is sure when it is written and built in, and surely missing when it is neither. */
function compareFlags(record: BlockTreeNode, own: Readonly<Record<string, unknown>>) {
  const text = readRecordText(record);
  // An empty array leaves the flag out of the count of checks, while "right" adds a check that
  // raises the score. The two must not be swapped.
  return FLAG_CHECKS.flatMap(({ flag, pattern, isBuiltIn }): (FlagMismatch | "right")[] => {
    // The patterns have no g flag, so test starts at the beginning of each text. With g it would
    // remember where the last match ended and could miss a feature in the next record.
    const isWritten = pattern.test(text);
    // The flag may stand on any block of the record, and only the value true counts.
    const isFlagged = blocksOf(record).some(
      (node) => recordIn(node.metadata, "propertyFlags")[flag] === true,
    );
    // With no sign of the feature, a flag the record states itself, such as false, is a right
    // check. A flag it doesn't mention is no check, so it can't thin out the mismatches.
    if (!isWritten && !isFlagged) return own[flag] === undefined ? [] : ["right"];
    // Writing alone doesn't prove a missing flag: three backticks in a text without any block of
    // type code are still "right". Only both kinds of evidence together make a false negative.
    if (!isFlagged) return [isBuiltIn(record) ? { flag, type: "false_negative" } : "right"];
    // For a flag that is set, one kind of evidence is enough. It is a false positive only when
    // both are absent.
    return [isWritten || isBuiltIn(record) ? "right" : { flag, type: "false_positive" }];
  });
}

function describeMismatches({ title, flags, falseNegatives, falsePositives }: FlaggedBlock): FidelityIssue[] {
  const issue = { dimension: DIMENSION, record: title };
  return [
    ...falseNegatives.map(({ flag }): FidelityIssue => {
      // A stored false is kept and shown as false; only null and undefined read as "missing".
      const value = flags[flag] ?? "missing";
      const description = `False negative: "${flag}" detected in content of "${title}" but flag is ${value}`;
      return { ...issue, severity: "medium", description, expected: true, actual: flags[flag] };
    }),
    ...falsePositives.map(({ flag }): FidelityIssue => {
      const description = `False positive: "${flag}" flag is true for "${title}" but feature not detected in content`;
      return { ...issue, severity: "low", description, expected: false, actual: true };
    }),
  ];
}
