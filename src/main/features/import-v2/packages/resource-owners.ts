import { contentOf } from "./resource-file-name.ts";
import type { ResourceIndexEntries } from "./resource-index.ts";

/** The event that holds each file. A hundred thousand of them cross from a worker to the main thread at once. */
export interface ResourceOwnerTable {
  /** Sorted, and without anything between them. */
  readonly names: string;
  /** Where each name ends. */
  readonly ends: Uint32Array;
  readonly events: Uint32Array;
}

interface StoredName {
  readonly filename: string;
  readonly eventSequence: number;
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

  /** An update may have given the file another extension since the name was noted. */
  find(filename: string): StoredName | undefined {
    const corrected = this.#corrections.get(filename);
    return corrected === undefined ? this.#lookUp(filename) : { filename, eventSequence: corrected };
  }

  correct(filename: string, eventSequence: number): void {
    this.#corrections.set(filename, eventSequence);
  }

  #lookUp(filename: string): StoredName | undefined {
    const content = contentOf(filename);
    const first = this.#findFirst(content);
    let found: StoredName | undefined;
    for (let row = first; this.#nameIn(row).startsWith(content); row++) {
      const name = this.#nameIn(row);
      const stored = { filename: name, eventSequence: this.#table.events[row]! };
      if (name === filename) return stored;
      found ??= stored;
    }
    return found;
  }

  /** The first row whose name doesn't stand before this text. */
  #findFirst(text: string): number {
    let low = 0;
    let high = this.#table.events.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.#nameIn(middle) < text) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** Empty behind the last row. */
  #nameIn(row: number): string {
    const { names, ends } = this.#table;
    return names.slice(ends[row - 1] ?? 0, ends[row] ?? 0);
  }
}
