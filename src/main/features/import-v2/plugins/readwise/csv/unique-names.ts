/** Tells names apart that come up again, in the order in which they do: "a", "a_2", "a_3". */
export class UniqueNames {
  readonly #uses = new Map<string, number>();

  take(name: string): string {
    const uses = (this.#uses.get(name) ?? 0) + 1;
    this.#uses.set(name, uses);
    return uses === 1 ? name : `${name}_${uses}`;
  }
}
