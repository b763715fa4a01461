import { parseReadwiseDate } from "../../readwise-dates.ts";
import type { ReadwiseRow } from "../readwise-row.ts";
import { type CountMap, countEach } from "./count-map.ts";

const DAY_MS = 86_400_000;

export interface TemporalAnalysis {
  readonly earliestHighlighted?: string;
  readonly latestHighlighted?: string;
  readonly dateSpanDays: number;
  readonly highlightsByYear: CountMap;
  readonly highlightsByMonth: CountMap;
  readonly activeMonthCount: number;
  readonly missingDateCount: number;
}

export function collectTemporal(rows: readonly ReadwiseRow[]): TemporalAnalysis {
  const times = rows.flatMap((row) => parseReadwiseDate(row["Highlighted at"])?.toISOString() ?? []);
  const highlightsByMonth = countEach(times.map((time) => time.slice(0, 7)));
  return {
    ...describeSpan(times),
    highlightsByYear: countEach(times.map((time) => time.slice(0, 4))),
    highlightsByMonth,
    activeMonthCount: Object.keys(highlightsByMonth).length,
    missingDateCount: rows.length - times.length,
  };
}

/** Of ISO texts, which sort as their times do. */
export function describeSpan(times: readonly (string | undefined)[]) {
  const sorted = times.filter((time) => time !== undefined).sort();
  const [earliestHighlighted] = sorted;
  const latestHighlighted = sorted.at(-1);
  if (!earliestHighlighted || !latestHighlighted) return { dateSpanDays: 0 };
  const span = Date.parse(latestHighlighted) - Date.parse(earliestHighlighted);
  return { earliestHighlighted, latestHighlighted, dateSpanDays: Math.round(span / DAY_MS) };
}
