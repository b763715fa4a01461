import type { DiffPage, DiffPageRequest } from "./diff-page.ts";
import { locateDiffCsv } from "./locate-diff-csv.ts";
import { PackageCsv } from "./package-csv.ts";

const DEFAULT_PAGE_ROWS = 200;
const MAX_PAGE_ROWS = 1000;
/** Large archives of mail have several GB. No event has this much: the file is damaged. */
const MAX_FILE_BYTES = 2 ** 40;

/** Where a page begins, as long as the file stays as it is. */
export interface DiffBookmark {
  readonly fileVersion: string;
  readonly pageOffset: number;
  readonly position: number;
}

export interface BookmarkedRequest extends DiffPageRequest {
  readonly bookmark?: DiffBookmark | undefined;
}

export interface BookmarkedPage {
  readonly page: DiffPage;
  /** That of the next page. */
  readonly bookmark?: DiffBookmark;
}

/**
 * One page of what an event has changed.
 *
 * @uncalled For whoever needs a single page.
 */
export async function readDiffCsvPage(request: DiffPageRequest): Promise<DiffPage> {
  return (await readBookmarkedDiffPage(request)).page;
}

/** With the bookmark that came with the page before it, a page far down in a large file takes no longer than the first. */
export async function readBookmarkedDiffPage(request: BookmarkedRequest): Promise<BookmarkedPage> {
  const { datastoreDir, eventSequence, pageOffset = 0, pageSize = DEFAULT_PAGE_ROWS, bookmark } = request;
  const located = await locateDiffCsv(datastoreDir, eventSequence);
  if (!located.found) return { page: located };
  const { path, fileVersion, isInitialFallback } = located;
  if (located.size > MAX_FILE_BYTES) return { page: { found: false, reason: "file-too-large" } };
  const limit = Math.min(pageSize, MAX_PAGE_ROWS);
  const csv = await PackageCsv.open(path);
  try {
    const isMarked = bookmark?.fileVersion === fileVersion && bookmark.pageOffset === pageOffset;
    if (isMarked) csv.seek(bookmark.position);
    else await csv.skip(pageOffset);
    const rows = await csv.take(limit);
    const nextPageOffset = pageOffset + rows.length;
    const hasMore = rows.length === limit || csv.hasReadAhead;
    return {
      page: { found: true, isInitialFallback, rows, hasMore, nextPageOffset },
      bookmark: { fileVersion, pageOffset: nextPageOffset, position: csv.position },
    };
  } finally {
    await csv.close();
  }
}
