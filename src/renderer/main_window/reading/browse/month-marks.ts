/** Where a new month begins in a list that is ordered by time, as far as its rows have been seen. */
export class MonthMarks {
  readonly #months = new Map<number, number>();
  /** The places of the first rows of a month, in order; the list's very first has none. */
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
      return before !== undefined && before !== month;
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
