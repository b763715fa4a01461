import type { EvaluationReport } from "../../../../shared/imports/evaluation-report.ts";

export type Tally = readonly (readonly [name: string, count: number])[];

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
    const value = this.#find(path);
    return typeof value === "number" && Number.isFinite(value) ? value : undefined;
  }

  text(path: string): string | undefined {
    const value = this.#find(path);
    return typeof value === "string" ? value : undefined;
  }

  time(path: string): number | undefined {
    const time = Date.parse(this.text(path) ?? "");
    return Number.isNaN(time) ? undefined : time;
  }

  /** How often each thing was met, the most frequent first. */
  tally(path: string): Tally {
    const value = this.#find(path);
    return Object.entries(isRecord(value) ? value : {})
      .map(([name, entry]) => [name, Number(isRecord(entry) ? entry.count : entry)] as const)
      .filter(([, count]) => count > 0)
      .toSorted(([, one], [, other]) => other - one);
  }

  #find(path: string): unknown {
    return path
      .split(".")
      .reduce<unknown>((value, key) => (isRecord(value) ? value[key] : undefined), this.#record);
  }
}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null;
