import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

export interface DateFilter {
  /** Decides alone when it is there. */
  readonly relative?: string;
  readonly operator?: string;
  readonly start?: string | Date;
  readonly end?: string | Date;
}

const DAY_MS = 86_400_000;

/** All days, weeks, months and years are those of UTC. */
export const dateFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: DateFilter | null): boolean {
    if (!filter) return true;
    const cell = toTime(value);
    return filter.relative ? isWithin(cell, filter.relative, Date.now()) : compare(cell, filter);
  },
};

function isWithin(cell: number, relative: string, now: number): boolean {
  switch (relative) {
    case "today":
      return dayOf(cell) === dayOf(now);
    case "yesterday":
      return dayOf(cell) === dayOf(now) - 1;
    case "thisWeek": {
      const sunday = dayOf(now) - new Date(now).getUTCDay();
      return dayOf(cell) >= sunday && dayOf(cell) < sunday + 7;
    }
    case "thisMonth":
      return monthOf(cell) === monthOf(now);
    case "thisYear":
      return yearOf(cell) === yearOf(now);
    default:
      return true;
  }
}

function compare(cell: number, { operator, start, end }: DateFilter): boolean {
  if (!start) return true;
  const from = toTime(start);
  switch (operator) {
    case "on":
      return dayOf(cell) === dayOf(from);
    case "before":
      return cell < from;
    case "after":
      return cell > from;
    case "onOrBefore":
      return cell <= from || dayOf(cell) === dayOf(from);
    case "onOrAfter":
      return cell >= from || dayOf(cell) === dayOf(from);
    case "between":
      return !end || (cell >= from && cell <= toTime(end));
    default:
      return true;
  }
}

/** NaN for whatever is no date: it equals nothing, and no comparison with it holds. */
function toTime(value: unknown): number {
  if (typeof value !== "string" && typeof value !== "number" && !(value instanceof Date)) return Number.NaN;
  return new Date(value).getTime();
}

function dayOf(time: number): number {
  return Math.floor(time / DAY_MS);
}

function monthOf(time: number): number {
  return yearOf(time) * 12 + new Date(time).getUTCMonth();
}

function yearOf(time: number): number {
  return new Date(time).getUTCFullYear();
}
