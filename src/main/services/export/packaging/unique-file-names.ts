import { extname } from "node:path";

/** Gives each file of a folder a name of its own, also where systems don't tell "Plan.md" from "plan.md". */
export class UniqueFileNames {
  readonly #taken = new Set<string>();
  /** Equal titles come by the ten thousands, so nobody counts from the beginning. */
  readonly #nextNumbers = new Map<string, number>();

  /** The name itself or, when it is taken, with a number: "plan-2.md". */
  take(name: string, extension = extname(name)): string {
    const key = toKey(name);
    if (!this.#taken.has(key)) {
      this.#taken.add(key);
      return name;
    }
    const stem = name.slice(0, name.length - extension.length);
    for (let number = this.#nextNumbers.get(key) ?? 2; ; number++) {
      const numbered = `${stem}-${number}${extension}`;
      if (this.#taken.has(toKey(numbered))) continue;
      this.#taken.add(toKey(numbered));
      this.#nextNumbers.set(key, number + 1);
      return numbered;
    }
  }
}

function toKey(name: string): string {
  return name.toUpperCase().normalize("NFC");
}
