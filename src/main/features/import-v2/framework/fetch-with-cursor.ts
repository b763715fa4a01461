export interface CursorPage<Item> {
  readonly items: readonly Item[];
  /** None on the last page. */
  readonly nextCursor?: string | null;
  readonly totalItems?: number;
}

export interface CursorPageInfo {
  /** Counted from 1. */
  readonly pageNumber: number;
  readonly itemCount: number;
  /** Of all pages so far. */
  readonly totalFetched: number;
  /** With which this page was requested. */
  readonly cursor: string | undefined;
  readonly hasMore: boolean;
}

export interface CursorFetchOptions<Item> {
  readonly fetcher: (cursor: string | undefined) => Promise<CursorPage<Item>>;
  readonly maxPages?: number;
  /** The answer false makes this page the last one. */
  readonly onPage?: (info: CursorPageInfo) => unknown;
  readonly signal?: AbortSignal;
}

/** The items of a service that names the next page in each answer, page by page and only as they are asked for. */
export async function* fetchWithCursor<Item>({
  fetcher,
  maxPages = Number.POSITIVE_INFINITY,
  onPage,
  signal,
}: CursorFetchOptions<Item>): AsyncGenerator<readonly Item[], void> {
  let cursor: string | undefined;
  let totalFetched = 0;
  for (let pageNumber = 1; pageNumber <= maxPages && !signal?.aborted; pageNumber++) {
    const { items, nextCursor } = await fetcher(cursor);
    totalFetched += items.length;
    const hasMore = Boolean(nextCursor);
    const goesOn = onPage?.({ pageNumber, itemCount: items.length, totalFetched, cursor, hasMore }) !== false;
    if (items.length > 0) yield items;
    if (!nextCursor || !goesOn) return;
    cursor = nextCursor;
  }
}
