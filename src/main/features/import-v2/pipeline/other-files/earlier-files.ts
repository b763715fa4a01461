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
    return this.#isMostlyFound(name) || (this.#isChosenByName(name) && !this.#isNamesake(name));
  }

  /**
   * What this chosen file was called so far, if several of its name were told apart then. Under the name that it has by
   * itself, it would later be taken for one of the others.
   */
  findNameOf(chosen: string): string | undefined {
    const names = this.#listNamesOf(chosen);
    return names.length === 1 ? names[0] : undefined;
  }

  /** Two notebooks of one name can't be told apart by it. */
  #isChosenByName(name: string): boolean {
    if (this.#chosen.has(name)) return true;
    const plainName = toPlainName(name);
    return this.#chosenPlainNames.has(plainName) && this.#plainNameCounts.get(plainName) === 1;
  }

  /** The chosen file of this name holds nothing that came from this one, but most of another that was called so. */
  #isNamesake(name: string): boolean {
    return !this.#take(name).found.has(name) && this.#listNamesOf(name).length > 0;
  }

  /** In one of the chosen files: a notebook whose notes have gone to several others is another one. */
  #isMostlyFound(name: string): boolean {
    const { total, found } = this.#take(name);
    return [...found.values()].some((count) => count >= total / 2);
  }

  #listNamesOf(chosen: string): string[] {
    return [...this.#earlier].flatMap(([name, { total, found }]) =>
      isToldApart(name, chosen) && (found.get(chosen) ?? 0) >= total / 2 ? [name] : [],
    );
  }
}
