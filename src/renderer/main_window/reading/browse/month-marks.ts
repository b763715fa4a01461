/** By which a list can be ordered. */
export type TimeField = "editedTime" | "createdTime";

/** Where a new month begins in a list that is ordered by time, as far as its rows have been seen. */
export class MonthMarks {
  readonly #months = new Map<number, number>();
  /** The places of the first rows of a month, in order. */
  headings: readonly number[] = [];

  see(rows: Iterable<readonly [offset: number, time: number]>): void {
    let isNew = false;
    for (const [offset, time] of rows) {
      if (this.#months.has(offset)) continue;
      this.#months.set(offset, monthOf(time));
      isNew = true;
    }
    if (isNew) this.headings = this.#findHeadings();
  }

  #findHeadings(): number[] {
    const isHeading = ([offset, month]: [number, number]) => {
      const before = this.#months.get(offset - 1);
      return offset === 0 || (before !== undefined && before !== month);
    };
    return [...this.#months]
      .filter(isHeading)
      .map(([offset]) => offset)
      .sort((one, other) => one - other);
  }
}

export function monthOf(time: number): number {
  const date = new Date(time);
  return date.getFullYear() * 12 + date.getMonth();
}

const monthName = new Intl.DateTimeFormat(undefined, { month: "long", year: "numeric" });

/** "March 2024". Sources without times give the beginning of all time. */
export const nameMonth = (time: Date): string => (time.getTime() > 0 ? monthName.format(time) : "No date");
