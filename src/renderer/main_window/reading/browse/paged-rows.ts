import { RequestError } from "../../bridge/request-error.ts";

export type RowId = number | string;

export interface RowPage<Row> {
  readonly rows: readonly Row[];
  /** Of the whole list. */
  readonly total: number;
  /** For how many rows those of the whole list stand, where some stand for others. */
  readonly chosenCount?: number | undefined;
}

/** Where the rows of a list come from. */
export interface RowSource<Row> {
  /** What is read for another purpose than being shown isn't replaced by what comes into sight next. */
  read(offset: number, limit: number, purpose?: string): Promise<RowPage<Row>>;
  /** The row's place in the list, if it is there. */
  find(id: RowId): Promise<number | undefined>;
  /** What a row holds, for those that can be opened. */
  below?(row: Row): RowSource<Row> | undefined;
  /** Of a row that stands for those below it when it is selected: how many these are. */
  countChosen?(row: Row): number | undefined;
}

/** A list of any length, of which only what is in sight, and was lately, is kept. */
export class PagedRows<Row> {
  static readonly PAGE = 50;
  static readonly KEPT_PAGES = 60;

  /** Unknown until the first rows have come. */
  total: number | undefined;
  chosenCount: number | undefined;
  error: unknown;
  readonly source: RowSource<Row>;
  readonly #onRead: () => void;
  /** By their number, those that were in sight last at the end. */
  readonly #pages = new Map<number, readonly Row[]>();
  #wanted = { first: 0, last: -1 };
  #reading: Promise<void> | undefined;
  #isPaused = false;

  constructor(source: RowSource<Row>, onRead: () => void) {
    this.source = source;
    this.#onRead = onRead;
  }

  at(index: number): Row | undefined {
    return this.#pages.get(Math.floor(index / PagedRows.PAGE))?.[index % PagedRows.PAGE];
  }

  /** The rows that are here, with their places. */
  *loaded(): Iterable<[offset: number, row: Row]> {
    for (const [page, rows] of this.#pages) {
      for (const [index, row] of rows.entries()) yield [page * PagedRows.PAGE + index, row];
    }
  }

  /**
   * Names the rows in sight. One request runs at a time, and the next one is for what is in sight by then: whoever
   * scrolls fast leaves no requests behind that nobody needs. Answers once nothing in sight is missing.
   */
  async want(first: number, last: number): Promise<void> {
    this.#wanted = { first: Math.max(first, 0), last };
    if (this.#isPaused || this.error !== undefined) return;
    this.#reading ??= this.#readMissing().finally(() => {
      this.#reading = undefined;
    });
    await this.#reading;
  }

  async find(id: RowId): Promise<number | undefined> {
    try {
      return await this.source.find(id);
    } catch (error) {
      this.error = error;
      return undefined;
    }
  }

  retry(): void {
    this.error = undefined;
    void this.want(this.#wanted.first, this.#wanted.last);
  }

  /** While another list is being prepared to take its place. */
  pause(isPaused: boolean): void {
    this.#isPaused = isPaused;
    if (!isPaused) void this.want(this.#wanted.first, this.#wanted.last);
  }

  async #readMissing(): Promise<void> {
    for (;;) {
      const page = this.#findMissing();
      if (page === undefined || this.#isPaused) return;
      const offset = page * PagedRows.PAGE;
      try {
        const { rows, total, chosenCount } = await this.source.read(offset, PagedRows.PAGE);
        if (rows.length === 0 && offset > 0) {
          // The list has become shorter: what was read of it is out of date.
          this.#pages.clear();
          this.total = undefined;
          this.#wanted = { first: 0, last: PagedRows.PAGE - 1 };
          continue;
        }
        this.total = total;
        this.chosenCount = chosenCount;
        this.#pages.set(page, rows);
        this.#dropOldest();
        this.#onRead();
      } catch (error) {
        if (error instanceof RequestError && error.code === "SUPERSEDED") return;
        this.error = error;
        this.#onRead();
        return;
      }
    }
  }

  #findMissing(): number | undefined {
    const { first, last } = this.#wanted;
    const end = this.total === undefined ? first : Math.min(last, this.total - 1);
    let missing: number | undefined;
    for (let page = Math.floor(first / PagedRows.PAGE); page * PagedRows.PAGE <= end; page += 1) {
      const rows = this.#pages.get(page);
      if (!rows) {
        missing ??= page;
        continue;
      }
      this.#pages.delete(page);
      this.#pages.set(page, rows);
    }
    return missing;
  }

  #dropOldest(): void {
    for (const page of this.#pages.keys()) {
      if (this.#pages.size <= PagedRows.KEPT_PAGES) return;
      this.#pages.delete(page);
    }
  }
}
