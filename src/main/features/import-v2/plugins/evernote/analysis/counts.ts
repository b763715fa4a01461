/**
 * Holds the arithmetic that collectors and merging share: tallies by text, counters that start at
 * zero, sums by key and rounded averages.
 */
type Numbers<Name extends string> = Record<Name, number>;

/** Counts texts of the source, which may be any words. */
export class Tally {
  /**
   * A map, because a tag or author may be called "constructor", which a plain object would seem to
   * contain already.
   */
  readonly #counts = new Map<string, number>();

  add(key: string): void {
    this.#counts.set(key, (this.#counts.get(key) ?? 0) + 1);
  }

  get size(): number {
    return this.#counts.size;
  }

  values(): number[] {
    return [...this.#counts.values()];
  }

  toRecord(): Record<string, number> {
    // Keys that look like whole numbers come first and ascend, so years end up in order; other
    // keys stay in the order of their first use.
    return Object.fromEntries(this.#counts);
  }
}

export function zeros<Name extends string>(...names: readonly Name[]): Numbers<Name> {
  return Object.fromEntries(names.map((name) => [name, 0])) as Numbers<Name>;
}

/** The sums under all keys of both. */
export function addCounts<Name extends string>(
  a: Readonly<Numbers<Name>>,
  b: Readonly<Numbers<Name>>,
): Numbers<Name> {
  const sums = new Map(Object.entries<number>(a));
  // A key found on one side only keeps its count: {a: 1, b: 2} and {b: 3} give {a: 1, b: 5}.
  for (const [key, count] of Object.entries<number>(b)) sums.set(key, (sums.get(key) ?? 0) + count);
  return Object.fromEntries(sums) as Numbers<Name>;
}

export const sumOf = (numbers: Iterable<number>): number => {
  let sum = 0;
  for (const number of numbers) sum += number;
  return sum;
};

/**
 * An average over nothing is 0 instead of NaN. With 2 digits, 7 over 3 becomes 233.33, then 233,
 * then 2.33.
 */
export const roundedAverage = (sum: number, count: number, digits = 0): number =>
  count === 0 ? 0 : Math.round((sum / count) * 10 ** digits) / 10 ** digits;
