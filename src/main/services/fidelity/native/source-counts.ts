import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";

// Every count is a whole number. Whatever else stands in its place counts as not there.

export function readNonNegativeInt(record: PlainRecord | null, key: string): number | null {
  return asCount(record?.[key]);
}

export function readRecordField(record: PlainRecord | null, key: string): PlainRecord | null {
  return asPlainRecord(record?.[key]);
}

export function asPlainRecord(value: unknown): PlainRecord | null {
  return isRecord(value) ? value : null;
}

/** Follows a path such as "dataQuality.parseErrorCount". */
export function readDottedPath(analysis: PlainRecord | null, path: string): unknown {
  let value: unknown = analysis;
  for (const key of path.split(".")) {
    if (!isRecord(value) || !Object.hasOwn(value, key)) return undefined;
    value = value[key];
  }
  return value;
}

export function readCountAt(analysis: PlainRecord | null, path: string): number | null {
  return asCount(readDottedPath(analysis, path));
}

export function readFirstCount(analysis: PlainRecord | null, paths: readonly string[]): number | null {
  for (const path of paths) {
    const count = readCountAt(analysis, path);
    if (count !== null) return count;
  }
  return null;
}

export function sumCountsAt(analysis: PlainRecord | null, paths: readonly string[]): number | null {
  return sumOrNull(paths.map((path) => readCountAt(analysis, path)));
}

/** The sum of a record such as {"search": 3, "python": 1}. An empty one says that there was none. */
export function sumCountMapAt(analysis: PlainRecord | null, path: string): number | null {
  const map = asPlainRecord(readDottedPath(analysis, path));
  if (map === null) return null;
  const values = Object.values(map);
  return values.length === 0 ? 0 : sumOrNull(values.map(asCount));
}

/** Importers report their analysis bare or below the key "sourceAnalysis". */
export function unwrapSourceAnalysis(reported: PlainRecord): PlainRecord;
export function unwrapSourceAnalysis(reported: PlainRecord | null): PlainRecord | null;
export function unwrapSourceAnalysis(reported: PlainRecord | null): PlainRecord | null {
  return readRecordField(reported, "sourceAnalysis") ?? reported;
}

function asCount(value: unknown): number | null {
  const isCount = typeof value === "number" && Number.isFinite(value) && value >= 0;
  return isCount ? Math.trunc(value) : null;
}

function sumOrNull(counts: readonly (number | null)[]): number | null {
  const known = counts.filter((count) => count !== null);
  return known.length === 0 ? null : known.reduce((sum, count) => sum + count, 0);
}
