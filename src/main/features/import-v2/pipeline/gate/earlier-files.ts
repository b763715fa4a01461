import { isToldApart } from "../../shared/source-archive-files.ts";
import { toPlainName } from "../../shared/to-plain-name.ts";

interface EarlierFile {
  /** How many entries may have come from it. */
  total: number;
  /** How many of those that did are in each of the chosen files now. */
  readonly found: Map<string, number>;
}

/** The files that a source was made of so far, beside those that were chosen this time. */
export class EarlierFiles {
  readonly #chosen: ReadonlySet<string>;
  readonly #chosenPlainNames: ReadonlySet<string>;
  readonly #earlier = new Map<string, EarlierFile>();
  readonly #plainNameCounts = new Map<string, number>();

  constructor(chosen: ReadonlySet<string>) {
    this.#chosen = chosen;
    this.#chosenPlainNames = new Set([...chosen].map(toPlainName));
  }

  /** So many entries came from one of these files. Those that are still there are in `foundIn` now. */
  addEntries(names: readonly string[], count: number, foundIn: string | null): void {
    for (const name of names) {
      const file = this.#take(name);
      file.total += count;
      if (names.length > 1 || foundIn === null || !this.#chosen.has(foundIn)) continue;
      file.found.set(foundIn, (file.found.get(foundIn) ?? 0) + count);
    }
  }

  #take(name: string): EarlierFile {
    const known = this.#earlier.get(name);
    if (known) return known;
    const file = { total: 0, found: new Map<string, number>() };
    this.#earlier.set(name, file);
    const plainName = toPlainName(name);
    this.#plainNameCounts.set(plainName, (this.#plainNameCounts.get(plainName) ?? 0) + 1);
    return file;
  }

  /** Whether what came from this file would have come again. */
  isChosen(name: string): boolean {
    return this.#chosen.has(name) || this.#isChosenByPlainName(name) || this.#isMostlyFound(name);
  }

  /**
   * What this chosen file was called so far, if there was another one of its name. Under the name that it has by itself, it
   * would be taken for that one.
   */
  findNameOf(chosen: string): string | undefined {
    const namesake = this.#earlier.get(chosen);
    if (namesake?.found.has(chosen)) return undefined;
    const names = [...this.#earlier].flatMap(([name, { total, found }]) => {
      const isAlike = isToldApart(name, chosen) || (namesake && toPlainName(name) === toPlainName(chosen));
      return isAlike && (found.get(chosen) ?? 0) >= total / 2 ? [name] : [];
    });
    return names.length === 1 ? names[0] : undefined;
  }

  /** Two notebooks of one name can't be told apart by it. */
  #isChosenByPlainName(name: string): boolean {
    const plainName = toPlainName(name);
    return this.#chosenPlainNames.has(plainName) && this.#plainNameCounts.get(plainName) === 1;
  }

  /** In one of the chosen files: a notebook whose notes have gone to several others is another one. */
  #isMostlyFound(name: string): boolean {
    const { total, found } = this.#take(name);
    return [...found.values()].some((count) => count >= total / 2);
  }
}
