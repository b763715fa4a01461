import { countChars } from "./count-chars.ts";

/** How many blocks, or other rows, are read, compared or written at once where their texts are small. */
export const RECOMMENDED_BATCH_SIZE = 500;
const PAGE_CHARS = 8_000_000;

/**
 * Divides rows into pages, so that the memory they take doesn't grow with the size of texts: a page ends at its number of
 * rows or at eight million characters, whichever comes first. A single row with more is a page of its own.
 */
export class Pages<Row extends object> {
  readonly #maxRows: number;
  #rows: Row[] = [];
  #chars = 0;

  constructor(maxRows = RECOMMENDED_BATCH_SIZE) {
    this.#maxRows = maxRows;
  }

  /** When the row begins a new page, gives the one before. */
  add(row: Row): Row[] | undefined {
    const chars = countChars(row);
    const isFull = this.#rows.length >= this.#maxRows || this.#chars + chars > PAGE_CHARS;
    const page = isFull && this.#rows.length > 0 ? this.end() : undefined;
    this.#rows.push(row);
    this.#chars += chars;
    return page;
  }

  /** Gives the last page, which may be empty. */
  end(): Row[] {
    const page = this.#rows;
    this.#rows = [];
    this.#chars = 0;
    return page;
  }
}

/** Takes no more rows than belong on the first page. */
export function takePage<Row extends object>(rows: Iterable<Row>, maxRows?: number): Row[] {
  const pages = new Pages<Row>(maxRows);
  for (const row of rows) {
    const page = pages.add(row);
    if (page) return page;
  }
  return pages.end();
}
