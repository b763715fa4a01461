import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { toLocalDay } from "../../../../../shared/reading/to-local-day.ts";
import { formatMonth } from "../../formats/times.ts";

/** By which a list can be ordered. */
export type TimeField = "editedTime" | "createdTime";

/** By which a list is ordered, if by any. */
export const timeFieldOf = ([sort]: readonly UiSort[]): TimeField | undefined =>
  sort?.field === "editedTime" || sort?.field === "createdTime" ? sort.field : undefined;

/** The month of what has no date. */
const NONE = Number.NEGATIVE_INFINITY;

/** Where a new month begins in a list that is ordered by time, as far as its rows have been seen. */
export class MonthMarks {
  readonly #months = new Map<number, number>();
  /** The places of the first rows of a month, in order. */
  #headings: readonly number[] = [];
  #hasDates = false;

  /** Where nothing has a date, it isn't said of anything. */
  get headings(): readonly number[] {
    return this.#hasDates ? this.#headings : [];
  }

  see(rows: Iterable<readonly [offset: number, time: number]>): void {
    const seen: number[] = [];
    for (const [offset, time] of rows) {
      if (this.#months.has(offset)) continue;
      this.#months.set(offset, monthOf(time));
      this.#hasDates ||= isDate(time);
      seen.push(offset, offset + 1);
    }
    const found = seen.filter((offset) => this.#beginsMonth(offset));
    if (found.length === 0) return;
    this.#headings = [...new Set([...this.#headings, ...found])].sort((one, other) => one - other);
  }

  #beginsMonth(offset: number): boolean {
    const before = this.#months.get(offset - 1);
    const month = this.#months.get(offset);
    return month !== undefined && (offset === 0 || (before !== undefined && before !== month));
  }
}

/** Sources without times give the beginning of all time. */
const isDate = (time: number): boolean => time !== 0;

function monthOf(time: number): number {
  if (!isDate(time)) return NONE;
  const date = new Date(toLocalDay(time));
  return date.getFullYear() * 12 + date.getMonth();
}

/** "March 2024". */
export const nameMonth = (time: Date): string =>
  isDate(time.getTime()) ? formatMonth(toLocalDay(time.getTime())) : "Without a date";
