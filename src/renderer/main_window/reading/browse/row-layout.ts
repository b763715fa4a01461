/** Where the rows of a list stand. Some have a heading above them. */
export class RowLayout {
  readonly count: number;
  readonly rowHeight: number;
  readonly #headings: readonly number[];
  readonly #headingHeight: number;

  /** The headings are named by the places of their rows, in order. */
  constructor(count: number, rowHeight: number, headings: readonly number[] = [], headingHeight = 0) {
    this.count = count;
    this.rowHeight = rowHeight;
    this.#headings = headings;
    this.#headingHeight = headingHeight;
  }

  get height(): number {
    return this.topOf(this.count);
  }

  /** A row's heading belongs to it. */
  topOf(index: number): number {
    return index * this.rowHeight + countBelow(this.#headings, index) * this.#headingHeight;
  }

  /** Where the row itself begins, below its heading. */
  bodyOf(index: number): number {
    return this.topOf(index + 1) - this.rowHeight;
  }

  indexAt(top: number): number {
    // Each heading above shifts the row, so the answer lies between these.
    let low = 0;
    let high = Math.max(this.count - 1, 0);
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (this.topOf(middle) <= top) low = middle;
      else high = middle - 1;
    }
    return low;
  }
}

function countBelow(sorted: readonly number[], limit: number): number {
  let low = 0;
  let high = sorted.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (sorted[middle]! < limit) low = middle + 1;
    else high = middle;
  }
  return low;
}
