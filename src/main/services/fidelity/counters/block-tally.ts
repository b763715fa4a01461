/*
 * Counts many figures in a single pass over the blocks. The constructor turns the tables of sums
 * and distinct values into counters, add feeds each block and its components to those that apply,
 * and get reads the results. The counters share the maps of the tally, so that reading is possible
 * at any time, though a figure is complete only after the last block.
 */
import type { CountedBlock, CountedComponent } from "./counted-block.ts";
import { DISTINCT_VALUES, identify } from "./distinct-values.ts";
import { SUMS_BY_TYPE, SUMS_OF_ALL, SUMS_OF_COMPONENTS } from "./sums.ts";

/**
 * A plain keyof of a union gives only the keys that its members share. The conditional type goes
 * through them one by one and collects the keys of each.
 */
type KeysOf<Union> = Union extends unknown ? keyof Union : never;
export type Figure =
  | keyof typeof SUMS_OF_ALL
  | keyof typeof SUMS_OF_COMPONENTS
  | KeysOf<(typeof SUMS_BY_TYPE)[keyof typeof SUMS_BY_TYPE]>
  | keyof typeof DISTINCT_VALUES;

interface Counter<Subject> {
  readonly figure: Figure;
  add(subject: Subject): void;
}

/** Takes every figure from one look at each block. What fails for one of them leaves the others alone. */
export class BlockTally {
  readonly #sums = new Map<Figure, number>();
  readonly #seen = new Map<Figure, Set<string>>();
  readonly #failed = new Set<Figure>();
  readonly #ofAll: readonly Counter<CountedBlock>[];
  readonly #byType: ReadonlyMap<string, readonly Counter<CountedBlock>[]>;
  readonly #ofComponents: readonly Counter<CountedComponent>[];

  constructor() {
    this.#ofAll = [...this.#createSums(SUMS_OF_ALL), ...this.#createSets()];
    this.#byType = new Map(
      Object.entries(SUMS_BY_TYPE).map(([type, sums]) => [type, this.#createSums(sums)]),
    );
    this.#ofComponents = this.#createSums(SUMS_OF_COMPONENTS);
  }

  add(block: CountedBlock): void {
    this.#count(this.#ofAll, block);
    const ofType = this.#byType.get(block.type);
    if (ofType) this.#count(ofType, block);
    for (const component of block.components) this.#count(this.#ofComponents, component);
  }

  /** Nothing for a figure that failed once. */
  get(figure: Figure): number {
    // A partial count would look like a real one, so what was gathered before the failure is
    // dropped as well.
    if (this.#failed.has(figure)) return 0;
    // Sums start at 0 in the constructor, so only the figures without a sum fall through to the
    // size of their set.
    return this.#sums.get(figure) ?? this.#seen.get(figure)?.size ?? 0;
  }

  #count<Subject>(counters: readonly Counter<Subject>[], subject: Subject): void {
    for (const counter of counters) {
      // The try stands inside the loop, so that the counters after a failing one still get the
      // subject.
      try {
        counter.add(subject);
      } catch {
        this.#failed.add(counter.figure);
      }
    }
  }

  #createSums<Subject>(
    sums: Readonly<Partial<Record<Figure, (subject: Subject) => number>>>,
  ): Counter<Subject>[] {
    return Object.entries(sums).map(([name, sum]) => {
      const figure = name as Figure;
      // A figure that several types name has one shared sum. Setting it to 0 again does no harm,
      // as nothing is counted before the constructor ends.
      this.#sums.set(figure, 0);
      return {
        figure,
        add: (subject) => {
          const count = sum(subject);
          if (count !== 0) this.#sums.set(figure, this.#sums.get(figure)! + count);
        },
      };
    });
  }

  #createSets(): Counter<CountedBlock>[] {
    return Object.entries(DISTINCT_VALUES).map(([name, list]) => {
      const seen = new Set<string>();
      const figure = name as Figure;
      this.#seen.set(figure, seen);
      return {
        figure,
        add: (block) => {
          // The set outlives the block, so a value that recurs in later blocks counts once.
          for (const value of list(block)) seen.add(identify(value));
        },
      };
    });
  }
}
