import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { NativeCategoryDefinition } from "../native-evaluator-definition.ts";
import {
  asPlainRecord,
  readCountAt,
  readDottedPath,
  readFirstCount,
  sumCountMapAt,
  sumCountsAt,
} from "../source-counts.ts";

/** How an importer's analysis tells the number of something, and where it stands there. */
export type CountRule = Pick<NativeCategoryDefinition, "sourcePaths" | "sourceCount">;

export const firstOf = (...sourcePaths: string[]): CountRule => ({
  sourcePaths,
  sourceCount: (analysis) => readFirstCount(analysis, sourcePaths),
});

export const sumOf = (...sourcePaths: string[]): CountRule => ({
  sourcePaths,
  sourceCount: (analysis) => sumCountsAt(analysis, sourcePaths),
});

export const largestOf = (...sourcePaths: string[]): CountRule => ({
  sourcePaths,
  sourceCount: (analysis) => {
    const counts = sourcePaths.map((path) => readCountAt(analysis, path)).filter((count) => count !== null);
    return counts.length === 0 ? null : Math.max(...counts);
  },
});

/** For a record such as {"search": 3, "python": 1}. */
export const sumWithin = (path: string): CountRule => ({
  sourcePaths: [path],
  sourceCount: (analysis) => sumCountMapAt(analysis, path),
});

/** How many different names these records hold, such as {"tea": 3, "rye": 1}. */
export function countNames(analysis: PlainRecord, ...paths: string[]): number | null {
  const records = paths
    .map((path) => asPlainRecord(readDottedPath(analysis, path)))
    .filter((record) => record !== null);
  return records.length === 0 ? null : new Set(records.flatMap((record) => Object.keys(record))).size;
}

/** How many of a total are without a fault. One may have several, so only the most frequent fault counts. */
export function countSound(total: number | null, ...faulty: number[]): number | null {
  return total === null ? null : Math.max(0, total - Math.max(...faulty));
}

/** Reads the first count that is there, or 0. */
export const countsOf =
  (analysis: PlainRecord) =>
  (...paths: string[]): number =>
    readFirstCount(analysis, paths) ?? 0;

/** An archive may hold a mail or another item several times. It is imported once. */
export const eachOnce = (all: CountRule, copiesPath: string): CountRule => ({
  sourcePaths: [...all.sourcePaths, copiesPath],
  sourceCount: (analysis) => countSound(all.sourceCount(analysis), countsOf(analysis)(copiesPath)),
});
