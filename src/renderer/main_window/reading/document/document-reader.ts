/*
 * Keeps a list with one slot for each block and fills it in pages of 200. `open` has to come
 * first, since it gives the list its length; until then the fetching loop finds nothing to do.
 * Afterwards `want` notes the range in sight, and a single loop fetches missing or stale pages
 * near it. An answer that no longer fits the list marks the state as outdated and ends the loop
 * until `open` runs again. `readPart` leaves the list alone and hands its rows to the caller.
 */
import { DocumentIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type {
  FindDocumentPositionRequest,
  GetDocumentRequest,
  GetDocumentResponse,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import { ask } from "../../bridge/ask.ts";
import { Store } from "../../bridge/store.ts";
import type { LoadedRows } from "./arrange-rows.ts";
import { type DocumentRow, toDocumentRow } from "./document-row.ts";
import { MOST_FETCHED_CHARS, toFetchedRow } from "./fetched-text.ts";

export const PAGE_SIZE = 200;
const PART_PAGE_SIZE = 1000;
const MAX_DEPTH = 10_000;

export interface DocumentState {
  readonly rows: LoadedRows;
  /** Of closed parts, by the id of the block that closes them. */
  readonly sizes: ReadonlyMap<number, number>;
  /** Counts how often the places of the blocks have changed. */
  readonly edition: number;
  /** Changed since it was opened. */
  readonly isOutdated: boolean;
  /**
   * Null when nothing failed. While it is set, no page is fetched by the loop and no part is
   * measured; `retry` or `open` clears it.
   */
  readonly error: unknown;
}

/**
 * Places in the document, both ends included.
 */
interface Range {
  readonly first: number;
  readonly last: number;
}

/** Follows the reading of a large part, which takes its time. */
export interface Reading {
  readonly signal: AbortSignal;
  /** From 0 to 1. */
  onProgress(share: number): void;
}

/** Fetches a document page by page as its parts come into sight, and keeps what it has. */
export class DocumentReader {
  readonly state = new Store<DocumentState | null>(null);
  readonly #database: string;
  readonly #rootId: string;
  readonly #measuring = new Set<number>();
  /**
   * Pages kept from before the last `open`. They are still shown, but fetched again once they come
   * near the sight.
   */
  readonly #stale = new Set<number>();
  #wanted: Range = { first: 0, last: 0 };
  #isFetching = false;

  constructor(database: string, rootId: number) {
    this.#database = database;
    this.#rootId = String(rootId);
  }

  /** Has the pages around these places fetched, the ones in sight first. */
  want(range: Range): void {
    // A loop that is already running reads this before its next page, so fast scrolling skips the
    // pages that were only passed.
    this.#wanted = range;
    void this.#fetchWanted();
  }

  /**
   * An arrow function, because the pane hands it on without its object.
   */
  readonly retry = (): void => {
    this.state.set((state) => state && { ...state, error: null });
    void this.#fetchWanted();
  };

  async findPlace(id: number): Promise<number | null> {
    const request: FindDocumentPositionRequest = {
      database: this.#database,
      rootId: this.#rootId,
      blockId: String(id),
      maxDepth: MAX_DEPTH,
    };
    const { found, offset } = await ask(DocumentIpcChannel.FIND_POSITION, request);
    return found ? offset : null;
  }

  /** Fetches what stands at this place, if it isn't known. */
  async load(index: number): Promise<void> {
    if (index < 0 || this.state.value?.rows[index]) return;
    const page = Math.floor(index / PAGE_SIZE);
    const { blocks } = await this.#askPage(page);
    this.#put(page, blocks);
  }

  /** The blocks right below that of the document. */
  async readTurns(): Promise<DocumentRow[]> {
    // The filter drops the block of the document itself, which has depth 0.
    const rows = await this.readPart(Number(this.#rootId), 1, undefined, MOST_FETCHED_CHARS);
    return rows.filter(({ depth }) => depth === 1);
  }

  /** All blocks of a part of the document. */
  async readPart(
    id: number,
    maxDepth = MAX_DEPTH,
    reading?: Reading,
    maxTextLength?: number,
  ): Promise<DocumentRow[]> {
    const rows: DocumentRow[] = [];
    for (let offset: number | null = 0; offset !== null; ) {
      const request = { rootId: String(id), limit: PART_PAGE_SIZE, offset, maxDepth, maxTextLength };
      const { blocks, nextOffset, totalCount } = await this.#ask(request);
      reading?.signal.throwIfAborted();
      for (const block of blocks) rows.push(toDocumentRow(block));
      offset = nextOffset;
      // Not called for the last page: of 2500 blocks it tells 0.4 and 0.8, never 1.
      if (offset !== null) reading?.onProgress(offset / totalCount);
    }
    return rows;
  }

  /** Learns how many blocks a part has. */
  async measure(id: number): Promise<void> {
    if (this.#measuring.has(id) || this.state.value?.error) return;
    this.#measuring.add(id);
    try {
      // Only the total count matters, so one block with one character of text is asked for.
      const { totalCount } = await this.#ask({ rootId: String(id), limit: 1, maxTextLength: 1 });
      this.#measuring.delete(id);
      this.state.set((state) => state && { ...state, sizes: new Map(state.sizes).set(id, totalCount) });
    } catch (error) {
      this.#measuring.delete(id);
      this.state.set((state) => state && { ...state, error });
    }
  }

  /** Reads the document anew from a place in it. What else is known stays until it comes into sight, if it still fits. */
  async open(around: Range): Promise<void> {
    this.#wanted = around;
    const number = Math.floor(around.first / PAGE_SIZE);
    const { blocks, totalCount } = await this.#askPage(number);
    const before = this.state.value;
    // Same length and the same ids on this page. Changed text doesn't count as a move; `#put`
    // simply replaces it.
    const isSame = before?.rows.length === totalCount && isUnmoved(before.rows, blocks, number);
    this.#stale.clear();
    // Includes the page just read, which `#put` takes out again below.
    if (before && isSame) for (let page = 0; page * PAGE_SIZE < totalCount; page += 1) this.#stale.add(page);
    const rows = isSame ? before.rows : new Array<undefined>(totalCount).fill(undefined);
    this.state.set({
      rows,
      sizes: isSame ? before.sizes : new Map(),
      edition: (before?.edition ?? 0) + Number(!isSame),
      isOutdated: false,
      error: null,
    });
    this.#put(number, blocks);
    void this.#fetchWanted();
  }

  async #fetchWanted(): Promise<void> {
    // One loop at a time. The running one picks up the new range by itself.
    if (this.#isFetching) return;
    this.#isFetching = true;
    try {
      for (let page = this.#nextPage(); page !== undefined; page = this.#nextPage()) {
        const { blocks, totalCount } = await this.#askPage(page);
        const { rows } = this.state.value!;
        // A page that has moved isn't put in, as it would mix old and new places in one list.
        if (totalCount === rows.length && isUnmoved(rows, blocks, page)) this.#put(page, blocks);
        else this.state.set((state) => state && { ...state, isOutdated: true });
      }
    } catch (error) {
      this.state.set((state) => state && { ...state, error });
    } finally {
      this.#isFetching = false;
    }
  }

  #nextPage(): number | undefined {
    const { state } = this;
    if (!state.value || state.value.error || state.value.isOutdated) return undefined;
    const { rows } = state.value;
    const first = Math.floor(this.#wanted.first / PAGE_SIZE);
    // The range may reach past the end. With 450 rows and 400 to 700 wanted, the last page is 2;
    // no page follows it, and page 1 is added as the one before.
    const last = Math.floor(Math.min(this.#wanted.last, rows.length - 1) / PAGE_SIZE);
    const pages = Array.from({ length: last - first + 1 }, (_, index) => first + index);
    if ((last + 1) * PAGE_SIZE < rows.length) pages.push(last + 1);
    // What stands before tells who speaks and what is closed.
    if (first > 0) pages.push(first - 1);
    // Pages are put in whole, so the first slot tells whether a page is there. The order of the
    // list is the order of fetching.
    return pages.find((page) => !rows[page * PAGE_SIZE] || this.#stale.has(page));
  }

  #put(page: number, blocks: GetDocumentResponse["blocks"]): void {
    this.#stale.delete(page);
    this.state.set((state) => {
      if (!state) return state;
      // A new array, so that whoever compares `rows` by identity, such as the pane's `useMemo`,
      // notices the change.
      const rows: (DocumentRow | undefined)[] = [...state.rows];
      for (const [index, block] of blocks.entries()) rows[page * PAGE_SIZE + index] = toFetchedRow(block);
      return { ...state, rows };
    });
  }

  #askPage(page: number): Promise<GetDocumentResponse> {
    const place = { rootId: this.#rootId, limit: PAGE_SIZE, offset: page * PAGE_SIZE };
    return this.#ask({ ...place, maxTextLength: MOST_FETCHED_CHARS });
  }

  /**
   * The request is spread last, so its own `maxDepth` wins over the default.
   */
  #ask(request: Omit<GetDocumentRequest, "database">): Promise<GetDocumentResponse> {
    return ask(DocumentIpcChannel.GET_DOCUMENT, {
      database: this.#database,
      maxDepth: MAX_DEPTH,
      ...request,
    });
  }
}

function isUnmoved(rows: LoadedRows, blocks: GetDocumentResponse["blocks"], page: number): boolean {
  // Slots not fetched yet can't contradict, so they count as unmoved.
  return blocks.every(({ _id }, index) => {
    const known = rows[page * PAGE_SIZE + index];
    return known === undefined || known.id === _id;
  });
}
