/*
 * Checks the created and modified times of each matched record against its block. Each time the
 * source states is one check, which is right only if the vault has exactly that time somewhere in
 * the record. The score is the share of right checks, and each wrong one carries its own issue.
 */
import type { FidelityIssue } from "../../../../../shared/fidelity/dimension-result.ts";
import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { type Comparator, matchInventory, shareOf, withoutPairs } from "./comparator.ts";
import type { MatchedRecord } from "./match-records-to-roots.ts";

const DIMENSION = "timestamps";

export const compareTimestamps: Comparator = (
  inventory,
  tree,
  { matched } = matchInventory(inventory, tree),
) => {
  if (matched.length === 0) return withoutPairs(DIMENSION, "timestamps", { checked: 0, correct: 0 });
  const comparisons = matched.map((pair) => ({
    title: pair.record.title,
    created: compareTime("created", pair),
    modified: compareTime("modified", pair),
  }));
  // Times the source doesn't state are dropped here, so they count neither as right nor as wrong.
  const checked = comparisons
    .flatMap(({ created, modified }) => [created, modified])
    .filter((comparison) => comparison !== undefined);
  const correct = checked.filter(({ issue }) => !issue).length;
  const score = shareOf(correct, checked.length);
  // In the detail, a time the source doesn't state shows as a match with a null delta; a time
  // missing from the vault has a null delta too, but no match.
  return {
    score,
    passed: score >= 1,
    detail: {
      matchedRecords: matched.length,
      checked: checked.length,
      correct,
      records: comparisons.map(({ title, created, modified }) => ({
        title,
        ctimeMatch: !created?.issue,
        mtimeMatch: !modified?.issue,
        ctimeDelta: created?.delta ?? null,
        mtimeDelta: modified?.delta ?? null,
      })),
    },
    issues: checked.flatMap(({ issue }) => issue ?? []),
  };
};

interface TimeComparison {
  /** How much later the vault's time is, in milliseconds. */
  readonly delta: number | null;
  readonly issue?: FidelityIssue;
}

function compareTime(
  name: "created" | "modified",
  { record: { title, timestamps }, block }: MatchedRecord,
): TimeComparison | undefined {
  const expected = timestamps[name];
  if (expected === undefined) return undefined;
  const column = name === "created" ? "ctime" : "mtime";
  const actual = readTime(block, column);
  // Has to come before the test for a missing time, or a source time of 0 met by 0 would be
  // reported as missing. Any block of the record with the expected time will do, and the delta is
  // then 0 even if the root differs.
  if (actual === expected || holdsTime(block, column, expected)) return { delta: 0 };

  // The constant assertion keeps the severity a literal, which FlagIssue-like unions need; the
  // issues below add only what differs.
  const issue = { severity: "high", dimension: DIMENSION, record: title, expected } as const;
  // Importers write 0 where they know no time.
  if (!actual) {
    const description = `Missing ${name} timestamp for "${title}"`;
    return { delta: null, issue: { ...issue, description } };
  }
  // There is no tolerance, so 1 ms is a mismatch. A vault time of 4000 for 1000 gives 3000, an
  // earlier one a negative number.
  const delta = actual - expected;
  const kind = name === "created" ? "Created" : "Modified";
  const description = `${kind} timestamp mismatch for "${title}": delta ${delta}ms`;
  return { delta, issue: { ...issue, actual, description } };
}

/** The times of a conversation are those of its messages, and importers differ in which they give to the whole. */
function holdsTime(record: BlockTreeNode, column: "ctime" | "mtime", time: number): boolean {
  return blocksOf(record).some((node) => readTime(node, column) === time);
}

/**
 * Digits alone are taken as a number of milliseconds, since Date.parse would read "2020" as a year
 * and fail on longer ones. Text that is no date becomes null, which compareTime reports as
 * missing.
 */
function readTime({ block }: BlockTreeNode, column: "ctime" | "mtime"): number | null {
  const value = block[column];
  if (typeof value !== "string") return value;
  const time = /^-?\d+$/.test(value) ? Number(value) : Date.parse(value);
  return Number.isNaN(time) ? null : time;
}
