import { toPlainName } from "../../shared/to-plain-name.ts";

/** How many entries may have come from a file, and how many of those that did are still there. */
export interface EntryCounts {
  readonly total: number;
  readonly found: number;
}

/** The files that a source was made of so far, beside those that were chosen this time. */
export class EarlierFiles {
  readonly #chosen: ReadonlySet<string>;
  readonly #earlier: ReadonlyMap<string, EntryCounts>;
  readonly #chosenPlainNames: ReadonlySet<string>;
  readonly #earlierByPlainName: ReadonlyMap<string, readonly string[]>;

  constructor(chosen: ReadonlySet<string>, earlier: ReadonlyMap<string, EntryCounts>) {
    this.#chosen = chosen;
    this.#earlier = earlier;
    this.#chosenPlainNames = new Set([...chosen].map(toPlainName));
    this.#earlierByPlainName = Map.groupBy(earlier.keys(), toPlainName);
  }

  /** Whether what came from this file would have come again. */
  isChosen(name: string): boolean {
    return this.#chosen.has(name) || this.#isChosenByPlainName(name) || this.#isMostlyFound(name);
  }

  /** Two notebooks of one name can't be told apart by it. */
  #isChosenByPlainName(name: string): boolean {
    const plainName = toPlainName(name);
    return this.#chosenPlainNames.has(plainName) && this.#earlierByPlainName.get(plainName)?.length === 1;
  }

  #isMostlyFound(name: string): boolean {
    const { total, found } = this.#earlier.get(name) ?? { total: 0, found: 0 };
    return found > 0 && found >= total / 2;
  }
}
