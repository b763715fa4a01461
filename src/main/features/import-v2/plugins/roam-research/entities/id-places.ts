/** Knows where the ids of entities stand in their list. */
export class IdPlaces {
  readonly ids: number[] = [];
  /** Only where the ids don't ascend. Backups list them in their order, but nothing says so. */
  #places: Map<number, number> | undefined;

  /** Of an id that is not listed yet; returns its place. */
  add(id: number): number {
    if (!this.#places && id < (this.ids.at(-1) ?? id)) {
      this.#places = new Map(this.ids.map((known, place) => [known, place]));
    }
    this.#places?.set(id, this.ids.length);
    return this.ids.push(id) - 1;
  }

  placeOf(id: number): number | undefined {
    return this.#places ? this.#places.get(id) : findInAscending(this.ids, id);
  }
}

/** The place of a number. */
export function findInAscending(numbers: readonly number[], wanted: number): number | undefined {
  let start = 0;
  let end = numbers.length;
  if (end === 0 || wanted < numbers[0]! || wanted > numbers[end - 1]!) return undefined;
  while (start < end) {
    const middle = (start + end) >>> 1;
    if (numbers[middle]! < wanted) start = middle + 1;
    else end = middle;
  }
  return numbers[start] === wanted ? start : undefined;
}
