/** Gives each thing a name of its own: "card", then "card-2" for the next that would be called so. */
export class NumberedUids {
  readonly #counts = new Map<string, number>();
  readonly #taken = new Set<string>();

  next(stem: string): { readonly uid: string; readonly isRepeated: boolean } {
    let count = this.#counts.get(stem) ?? 0;
    let uid: string;
    do {
      count += 1;
      uid = count === 1 ? stem : `${stem}-${count}`;
    } while (this.#taken.has(uid));
    this.#counts.set(stem, count);
    this.#taken.add(uid);
    return { uid, isRepeated: count > 1 };
  }
}
