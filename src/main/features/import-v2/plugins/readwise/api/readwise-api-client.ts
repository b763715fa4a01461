import { z } from "zod";
import {
  type CursorPage,
  type CursorPageInfo,
  fetchWithCursor,
} from "../../../framework/fetch-with-cursor.ts";
import {
  collectItems,
  readAnswer,
  ServiceClient,
  type ServiceTools,
  type WebService,
} from "../../../framework/service-client.ts";
import { ACCESS_TOKEN_PAGE, V2_AUTH_URL, V2_EXPORT_URL, V3_LIST_URL } from "./readwise-addresses.ts";
import {
  ReadwiseV2ExportResponseSchema,
  ReadwiseV3ListResponseSchema,
  type V2Book,
  type V3Document,
} from "./readwise-api-records.ts";

export const READWISE_SERVICE_ID = "readwise";
/** A million articles. A service that never comes to an end is given up then. */
export const READWISE_MAX_PAGES = 10_000;
const ValidTokenStatusSchema = z.literal(204);

const READWISE: WebService = {
  id: READWISE_SERVICE_ID,
  tokenScheme: "Token",
  invalidToken: `Readwise API token is invalid or expired. Get a new token at ${ACCESS_TOKEN_PAGE}`,
  // A page may hold the whole texts of a hundred articles.
  pageTimeoutMs: 120_000,
};

export interface ReadwiseStreamOptions {
  /** As ISO text. Only what has changed since then. */
  readonly updatedAfter?: string | undefined;
  /** The answer false makes this page the last one. */
  readonly onPage?: (info: CursorPageInfo) => unknown;
  /** With each page, the service tells how many records there are. */
  readonly onTotal?: (recordCount: number) => void;
}

interface PagedList<Item> {
  readonly url: string;
  readonly operation: string;
  readonly label: string;
  readonly schema: z.ZodType<{
    results: Item[];
    nextPageCursor?: string | number | null | undefined;
    count?: number | null | undefined;
  }>;
  readonly params?: Readonly<Record<string, string>>;
}

const V2_EXPORT: PagedList<V2Book> = {
  url: V2_EXPORT_URL,
  operation: "readwise-v2-export",
  label: "v2 Export",
  schema: ReadwiseV2ExportResponseSchema,
};
const V3_LIST: PagedList<V3Document> = {
  url: V3_LIST_URL,
  operation: "readwise-v3-list",
  label: "v3 List",
  schema: ReadwiseV3ListResponseSchema,
  params: { withHtmlContent: "true" },
};

/** Reads an account of the reading service. */
export class ReadwiseApiClient {
  readonly #service: ServiceClient;
  readonly #signal: AbortSignal;

  constructor(
    httpClient: ServiceTools["httpClient"],
    rateLimiter: ServiceTools["rateLimiter"],
    retryHandler: ServiceTools["retryHandler"],
    abortSignal: AbortSignal,
  ) {
    this.#service = new ServiceClient(READWISE, { httpClient, rateLimiter, retryHandler, abortSignal });
    this.#signal = abortSignal;
  }

  async verifyToken(token: string): Promise<void> {
    const { status } = await this.#service.verifyToken(V2_AUTH_URL, token);
    readAnswer("Readwise", ValidTokenStatusSchema, status, "status of the token");
  }

  /** Books, articles and the like, each with its highlights. */
  fetchHighlightsStream(token: string, options?: ReadwiseStreamOptions) {
    return this.#fetchPages(V2_EXPORT, token, options);
  }

  fetchHighlights(token: string, options?: ReadwiseStreamOptions): Promise<V2Book[]> {
    return collectItems(this.fetchHighlightsStream(token, options));
  }

  /** Saved documents with their texts, highlights and notes, in no order that could be relied on. */
  fetchDocumentsStream(token: string, options?: ReadwiseStreamOptions) {
    return this.#fetchPages(V3_LIST, token, options);
  }

  fetchDocuments(token: string, options?: ReadwiseStreamOptions): Promise<V3Document[]> {
    return collectItems(this.fetchDocumentsStream(token, options));
  }

  #fetchPages<Item>(
    list: PagedList<Item>,
    token: string,
    { updatedAfter, onPage, onTotal }: ReadwiseStreamOptions = {},
  ): AsyncGenerator<readonly Item[], void> {
    return fetchWithCursor({
      fetcher: async (pageCursor) => {
        const page = await this.#fetchPage(list, token, { pageCursor, updatedAfter });
        if (page.totalItems !== undefined) onTotal?.(page.totalItems);
        return page;
      },
      maxPages: READWISE_MAX_PAGES,
      signal: this.#signal,
      ...(onPage && { onPage }),
    });
  }

  async #fetchPage<Item>(
    { url, operation, label, schema, params }: PagedList<Item>,
    token: string,
    place: Readonly<Record<"pageCursor" | "updatedAfter", string | undefined>>,
  ): Promise<CursorPage<Item>> {
    const body = await this.#service.fetch(url, token, operation, { ...place, ...params });
    const { results: items, nextPageCursor, count } = readAnswer("Readwise", schema, body, label);
    return {
      items,
      ...(nextPageCursor && { nextCursor: String(nextPageCursor) }),
      ...(typeof count === "number" && { totalItems: count }),
    };
  }
}
