import { toLocalDay } from "../../../../../shared/reading/to-local-day.ts";

/** By which a list can be ordered. */
export type TimeField = "editedTime" | "createdTime";

/** Where a new month begins in a list that is ordered by time, as far as its rows have been seen. */
export class MonthMarks {
  readonly #months = new Map<number, number>();
  /** The places of the first rows of a month, in order. */
  headings: readonly number[] = [];

  see(rows: Iterable<readonly [offset: number, time: number]>): void {
    const seen: number[] = [];
    for (const [offset, time] of rows) {
      if (this.#months.has(offset)) continue;
      this.#months.set(offset, monthOf(time));
      seen.push(offset, offset + 1);
    }
    const found = seen.filter((offset) => this.#beginsMonth(offset));
    if (found.length === 0) return;
    this.headings = [...new Set([...this.headings, ...found])].sort((one, other) => one - other);
  }

  #beginsMonth(offset: number): boolean {
    const [before, month] = [this.#months.get(offset - 1), this.#months.get(offset)];
    return month !== undefined && (offset === 0 || (before !== undefined && before !== month));
  }
}

function monthOf(time: number): number {
  const date = new Date(toLocalDay(time));
  return date.getFullYear() * 12 + date.getMonth();
}

const monthName = new Intl.DateTimeFormat(undefined, { month: "long", year: "numeric" });

/** "March 2024". Sources without times give the beginning of all time. */
export const nameMonth = (time: Date): string =>
  time.getTime() > 0 ? monthName.format(toLocalDay(time.getTime())) : "No date";
