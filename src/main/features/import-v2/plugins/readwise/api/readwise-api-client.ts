import type { z } from "zod";
import { AuthenticationError } from "../../../../../core/errors/authentication-error.ts";
import { HttpError } from "../../../../../core/errors/http-error.ts";
import {
  type CursorPage,
  type CursorPageInfo,
  fetchWithCursor,
} from "../../../framework/fetch-with-cursor.ts";
import type { RemotePluginContext } from "../../../pipeline/remote-plugin-context.ts";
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
/** A page may hold the whole texts of a hundred articles. */
const PAGE_TIMEOUT_MS = 120_000;
const VALID_TOKEN_STATUS = 204;
const PRINTABLE = /^[!-~]+$/;

export interface ReadwiseStreamOptions {
  /** As ISO text. Only what has changed since then. */
  readonly updatedAfter?: string | undefined;
  /** The answer false makes this page the last one. */
  readonly onPage?: (info: CursorPageInfo) => unknown;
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
  ...{ url: V2_EXPORT_URL, operation: "readwise-v2-export", label: "v2 Export" },
  schema: ReadwiseV2ExportResponseSchema,
};
const V3_LIST: PagedList<V3Document> = {
  ...{ url: V3_LIST_URL, operation: "readwise-v3-list", label: "v3 List" },
  schema: ReadwiseV3ListResponseSchema,
  params: { withHtmlContent: "true" },
};

/** Reads an account of the reading service. */
export class ReadwiseApiClient {
  readonly #httpClient: RemotePluginContext["httpClient"];
  readonly #rateLimiter: RemotePluginContext["rateLimiter"];
  readonly #retryHandler: RemotePluginContext["retryHandler"];
  readonly #signal: AbortSignal;

  constructor(
    httpClient: RemotePluginContext["httpClient"],
    rateLimiter: RemotePluginContext["rateLimiter"],
    retryHandler: RemotePluginContext["retryHandler"],
    abortSignal: AbortSignal,
  ) {
    this.#httpClient = httpClient;
    this.#rateLimiter = rateLimiter;
    this.#retryHandler = retryHandler;
    this.#signal = abortSignal;
  }

  async verifyToken(token: string): Promise<void> {
    // No header could carry it, and the error would repeat it.
    if (!PRINTABLE.test(token)) throw invalidTokenError();
    try {
      const { status } = await this.#get(V2_AUTH_URL, token);
      if (status !== VALID_TOKEN_STATUS) throw invalidTokenError();
    } catch (error) {
      throw error instanceof HttpError && error.isAuthError ? invalidTokenError(error) : error;
    }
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
    { updatedAfter, onPage }: ReadwiseStreamOptions = {},
  ): AsyncGenerator<readonly Item[], void> {
    return fetchWithCursor({
      fetcher: (pageCursor) => this.#fetchPage(list, token, { pageCursor, updatedAfter }),
      ...{ maxPages: READWISE_MAX_PAGES, signal: this.#signal },
      ...(onPage && { onPage }),
    });
  }

  async #fetchPage<Item>(
    { url, operation, label, schema, params }: PagedList<Item>,
    token: string,
    place: Readonly<Record<"pageCursor" | "updatedAfter", string | undefined>>,
  ): Promise<CursorPage<Item>> {
    await this.#rateLimiter.acquire(READWISE_SERVICE_ID);
    const { body } = await this.#retryHandler.executeWithContext(
      () => this.#get(url, token, { ...place, ...params }),
      { operation, serviceId: READWISE_SERVICE_ID },
      { signal: this.#signal },
    );
    const { data, error } = schema.safeParse(body);
    if (error) throw unreadableError(label, error);
    const { results: items, nextPageCursor, count } = data;
    return {
      items,
      ...(nextPageCursor && { nextCursor: String(nextPageCursor) }),
      ...(typeof count === "number" && { totalItems: count }),
    };
  }

  #get(url: string, token: string, params?: Readonly<Record<string, string | undefined>>) {
    return this.#httpClient.request({
      ...{ method: "GET", url, headers: { Authorization: `Token ${token}` }, signal: this.#signal },
      ...(params && { params, timeout: PAGE_TIMEOUT_MS }),
    });
  }
}

async function collectItems<Item>(pages: AsyncIterable<readonly Item[]>): Promise<Item[]> {
  const items: Item[] = [];
  for await (const page of pages) items.push(...page);
  return items;
}

const invalidTokenError = (cause?: unknown): AuthenticationError =>
  new AuthenticationError(
    `Readwise API token is invalid or expired. Get a new token at ${ACCESS_TOKEN_PAGE}`,
    "invalid",
    cause,
  );

/** The label says which of the service's answers it is. */
function unreadableError(label: string, cause: z.ZodError): Error {
  const { path, message } = cause.issues[0]!;
  const place = path.length > 0 ? ` at ${path.join(".")}` : "";
  return new Error(`Readwise gave an answer that can't be read (${label}${place}: ${message})`, { cause });
}
