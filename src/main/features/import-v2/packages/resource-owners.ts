import type { ResourceIndexEntries } from "./resource-index.ts";

/** The event that holds each file. A hundred thousand of them cross from a worker to the main thread at once. */
export interface ResourceOwnerTable {
  /** Sorted, and without anything between them. */
  readonly names: string;
  /** Where each name ends. */
  readonly ends: Uint32Array;
  readonly events: Uint32Array;
}

export function tabulateOwners(entries: ResourceIndexEntries): ResourceOwnerTable {
  const names = Object.keys(entries).sort();
  const ends = new Uint32Array(names.length);
  const events = new Uint32Array(names.length);
  let end = 0;
  for (const [row, name] of names.entries()) {
    end += name.length;
    ends[row] = end;
    events[row] = entries[name]?.ownerEventSequence ?? 0;
  }
  return { names: names.join(""), ends, events };
}

export class ResourceOwners {
  readonly #table: ResourceOwnerTable;
  readonly #corrections = new Map<string, number>();

  constructor(table: ResourceOwnerTable) {
    this.#table = table;
  }

  get(filename: string): number | undefined {
    return this.#corrections.get(filename) ?? this.#lookUp(filename);
  }

  correct(filename: string, eventSequence: number): void {
    this.#corrections.set(filename, eventSequence);
  }

  #lookUp(filename: string): number | undefined {
    const { names, ends, events } = this.#table;
    let low = 0;
    let high = ends.length - 1;
    while (low <= high) {
      const middle = (low + high) >> 1;
      const name = names.slice(ends[middle - 1] ?? 0, ends[middle]);
      if (name === filename) return events[middle];
      if (name < filename) low = middle + 1;
      else high = middle - 1;
    }
    return undefined;
  }
}
