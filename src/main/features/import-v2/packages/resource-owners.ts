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

  /** Where the file may lie. An update can have given it another extension since its name was noted. */
  list(filename: string): StoredName[] {
    const stored = this.#listByContent(contentOf(filename));
    const isExact = (each: StoredName) => each.filename === filename;
    const eventSequence = this.#corrections.get(filename) ?? stored.find(isExact)?.eventSequence;
    if (eventSequence === undefined) return stored;
    return [{ filename, eventSequence }, ...stored.filter((each) => !isExact(each))];
  }

  correct(filename: string, eventSequence: number): void {
    this.#corrections.set(filename, eventSequence);
  }

  #listByContent(content: string): StoredName[] {
    const found: StoredName[] = [];
    for (let row = this.#findFirst(content); this.#nameIn(row).startsWith(content); row++) {
      found.push({ filename: this.#nameIn(row), eventSequence: this.#table.events[row]! });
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
