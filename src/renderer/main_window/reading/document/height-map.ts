/** The heights of a long list: sums and places in it are found without a walk through all of it. */
export class HeightMap {
  readonly #heights: Float64Array;
  /** Each element holds the sum of a range that ends at it: its length is the lowest set bit of the position. */
  readonly #sums: Float64Array;

  constructor(heights: Float64Array) {
    this.#heights = heights;
    this.#sums = new Float64Array(heights.length + 1);
    for (let position = 1; position <= heights.length; position += 1) {
      this.#sums[position]! += heights[position - 1]!;
      const next = position + (position & -position);
      if (next <= heights.length) this.#sums[next]! += this.#sums[position]!;
    }
  }

  get length(): number {
    return this.#heights.length;
  }

  get total(): number {
    return this.topOf(this.length);
  }

  heightOf(index: number): number {
    return this.#heights[index] ?? 0;
  }

  set(index: number, height: number): void {
    const difference = height - this.heightOf(index);
    if (difference === 0) return;
    this.#heights[index] = height;
    for (let position = index + 1; position <= this.length; position += position & -position) {
      this.#sums[position]! += difference;
    }
  }

  /** The height of everything before. */
  topOf(index: number): number {
    let sum = 0;
    for (let position = Math.min(index, this.length); position > 0; position -= position & -position)
      sum += this.#sums[position]!;
    return sum;
  }

  /** What lies at this height; the last one below the end. */
  indexAt(top: number): number {
    let index = 0;
    let rest = top;
    for (let step = 2 ** Math.floor(Math.log2(this.length || 1)); step >= 1; step /= 2) {
      const next = index + step;
      if (next > this.length || this.#sums[next]! > rest) continue;
      index = next;
      rest -= this.#sums[next]!;
    }
    return Math.max(0, Math.min(index, this.length - 1));
  }
}
