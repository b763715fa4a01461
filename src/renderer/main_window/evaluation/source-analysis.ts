import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";
import { isRecord } from "../../../../shared/values.ts";

export type Tally = readonly (readonly [name: string, count: number])[];

/** A lost date often reads as the first second of 1970, and mail with a wrong clock claims any year. */
const EARLIEST = Date.UTC(1971, 0);
const DAY_MS = 86_400_000;

/**
 * What an importer counted in its source, by paths such as "temporal.dateSpanDays". An older import may lack any of it,
 * and some sources none was made for.
 */
export class SourceAnalysis {
  readonly #record: unknown;

  constructor({ pluginEvaluation, datasourceName }: EvaluationReport) {
    this.#record = pluginEvaluation?.[datasourceName];
  }

  count(path: string): number | undefined {
    return countAt(this.#record, path);
  }

  sum(paths: readonly string[]): number | undefined {
    return sumAt(this.#record, paths);
  }

  text(path: string): string | undefined {
    const value = valueAt(this.#record, path);
    return typeof value === "string" ? value : undefined;
  }

  /** Nothing for a time that can't be true. A day is one of the calendar, wherever its reader lives. */
  time(path: string): number | undefined {
    const text = this.text(path) ?? "";
    const time = Date.parse(/^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00` : text);
    return isPlausible(time) ? time : undefined;
  }

  /** How often each thing was met, the most frequent first. */
  tally(path: string): Tally {
    const value = valueAt(this.#record, path);
    return Object.entries(isRecord(value) ? value : {})
      .map(([name, entry]) => [name, toCount(isRecord(entry) ? entry.count : entry) ?? 0] as const)
      .filter(([, count]) => count > 0)
      .toSorted(([, one], [, other]) => other - one);
  }

  /** A tally by months ("2024-03") or years, without those that can't be true. */
  growth(path: string): { finest: "month" | "year"; counts: readonly { time: number; count: number }[] } {
    const tally = this.tally(path);
    const counts = tally.flatMap(([name, count]) => {
      const [, year, month = 1] = /^(\d{4})(?:-(\d\d))?$/.exec(name) ?? [];
      const time = new Date(Number(year), Number(month) - 1).getTime();
      return isPlausible(time) ? [{ time, count }] : [];
    });
    return { finest: tally[0]?.[0].includes("-") ? "month" : "year", counts };
  }
}

/** The number that lies there, if there is one. */
const countAt = (record: unknown, path: string): number | undefined => toCount(valueAt(record, path));

/** The sum of the numbers that lie there, if there are any. */
export function sumAt(record: unknown, paths: readonly string[]): number | undefined {
  const counts = paths.flatMap((path) => countAt(record, path) ?? []);
  return counts.length > 0 ? counts.reduce((sum, count) => sum + count) : undefined;
}

const valueAt = (record: unknown, path: string): unknown =>
  path.split(".").reduce((value, key) => (isRecord(value) ? value[key] : undefined), record);

const toCount = (value: unknown): number | undefined =>
  typeof value === "number" && value >= 0 && value <= Number.MAX_SAFE_INTEGER ? value : undefined;

const isPlausible = (time: number): boolean => time >= EARLIEST && time < Date.now() + DAY_MS;
