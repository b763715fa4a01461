import { TestService } from "../../../pipeline/testing/test-service.ts";

/** Answers as the reading service documents it. */
export class ReadwiseService extends TestService {
  /** Each with its highlights. */
  books: readonly object[] = [];
  documents: readonly object[] = [];
  pageSize = 2;
  protected readonly variable = "KESTRUNE_READWISE_API_URL";
  protected readonly tokenScheme = "Token";

  protected answer(path: string, params: URLSearchParams): object | undefined {
    if (path === "/api/v2/auth/") return undefined;
    const items = path === "/api/v3/list/" ? this.documents : this.books;
    // No cursor gives `Number(null)`, which is 0, so the first request starts at the front.
    const start = Number(params.get("pageCursor"));
    const end = start + this.pageSize;
    return {
      count: items.length,
      nextPageCursor: end < items.length ? String(end) : null,
      results: items.slice(start, end),
    };
  }
}
