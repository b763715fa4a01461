import type { z } from "zod";
import {
  collectItems,
  ServiceClient,
  type ServiceTools,
  type WebService,
} from "../../../framework/service-client.ts";
import {
  RAINDROP_CHILD_COLLECTIONS_URL,
  RAINDROP_COLLECTION_HIGHLIGHTS_URL,
  RAINDROP_COLLECTIONS_URL,
  RAINDROP_HIGHLIGHTS_URL,
  RAINDROP_RAINDROPS_URL,
  RAINDROP_USER_URL,
} from "./raindrop-addresses.ts";
import {
  type RaindropApiHighlight,
  type RaindropApiItem,
  type RaindropCollection,
  RaindropCollectionsResponseSchema,
  RaindropHighlightsResponseSchema,
  RaindropMultiRaindropsResponseSchema,
  type RaindropUser,
  RaindropUserResponseSchema,
  validateRaindropApiResponse,
} from "./raindrop-api-records.ts";

export const RAINDROP_SERVICE_ID = "raindrop";
/** Half a million bookmarks. A service that never comes to an end is given up then. */
export const RAINDROP_MAX_PAGES = 10_000;
/** The service gives no more at once. */
const MAX_PAGE_SIZE = 50;

const RAINDROP: WebService = {
  id: RAINDROP_SERVICE_ID,
  tokenScheme: "Bearer",
  invalidToken: "Raindrop doesn’t accept the token. Please add a new one.",
};

export interface RaindropPageInfo {
  /** Counted from 0. */
  readonly pageNumber: number;
  readonly itemCount: number;
  /** Of all pages so far. */
  readonly totalFetched: number;
  /** How many the service says to have. It doesn't say it of highlights. */
  readonly totalItems: number | undefined;
  readonly hasMore: boolean;
}

export interface RaindropStreamOptions {
  readonly collectionId?: number;
  readonly perpage?: number;
  readonly sort?: "created" | "-created" | "title" | "-title" | "domain" | "-domain" | "-sort";
  readonly search?: string;
  /** With what is in the collections below. */
  readonly nested?: boolean;
  /** The answer false makes this page the last one. */
  readonly onPage?: (info: RaindropPageInfo) => unknown;
}

interface PagedList<Schema extends z.ZodType> {
  readonly url: string;
  readonly schema: Schema;
  readonly label: string;
  readonly operation: string;
}

/** Reads an account of the bookmark service. */
export class RaindropApiClient {
  readonly #service: ServiceClient;
  readonly #signal: AbortSignal;

  constructor(
    httpClient: ServiceTools["httpClient"],
    rateLimiter: ServiceTools["rateLimiter"],
    retryHandler: ServiceTools["retryHandler"],
    abortSignal: AbortSignal,
  ) {
    this.#service = new ServiceClient(RAINDROP, { httpClient, rateLimiter, retryHandler, abortSignal });
    this.#signal = abortSignal;
  }

  async verifyToken(token: string): Promise<RaindropUser> {
    const { body } = await this.#service.verifyToken(RAINDROP_USER_URL, token);
    return validateRaindropApiResponse(RaindropUserResponseSchema, body, "user").user;
  }

  fetchCollections(token: string): Promise<readonly RaindropCollection[]> {
    return this.#fetchCollectionList(RAINDROP_COLLECTIONS_URL, token, "raindrop-collections");
  }

  fetchChildCollections(token: string): Promise<readonly RaindropCollection[]> {
    return this.#fetchCollectionList(RAINDROP_CHILD_COLLECTIONS_URL, token, "raindrop-child-collections");
  }

  async fetchAllCollections(token: string): Promise<readonly RaindropCollection[]> {
    const roots = await this.fetchCollections(token);
    return dedupeCollections([...roots, ...(await this.fetchChildCollections(token))]);
  }

  fetchRaindropsStream(
    token: string,
    options: RaindropStreamOptions = {},
  ): AsyncGenerator<readonly RaindropApiItem[], void> {
    const { collectionId = 0 } = options;
    const list = {
      url: RAINDROP_RAINDROPS_URL(collectionId),
      schema: RaindropMultiRaindropsResponseSchema,
      label: "raindrops",
      operation: "raindrop-raindrops",
    };
    return this.#fetchPageNumberStream(list, token, options);
  }

  fetchRaindrops(token: string, options?: RaindropStreamOptions): Promise<RaindropApiItem[]> {
    return collectItems(this.fetchRaindropsStream(token, options));
  }

  fetchHighlightsStream(
    token: string,
    options: RaindropStreamOptions = {},
  ): AsyncGenerator<readonly RaindropApiHighlight[], void> {
    const { collectionId } = options;
    const url =
      collectionId === undefined ? RAINDROP_HIGHLIGHTS_URL : RAINDROP_COLLECTION_HIGHLIGHTS_URL(collectionId);
    const list = { url, schema: RaindropHighlightsResponseSchema, label: "highlights" };
    return this.#fetchPageNumberStream({ ...list, operation: "raindrop-highlights" }, token, options);
  }

  fetchHighlights(token: string, options?: RaindropStreamOptions): Promise<RaindropApiHighlight[]> {
    return collectItems(this.fetchHighlightsStream(token, options));
  }

  async #fetchCollectionList(
    url: string,
    token: string,
    label: string,
  ): Promise<readonly RaindropCollection[]> {
    const body = await this.#service.fetch(url, token, label);
    return validateRaindropApiResponse(RaindropCollectionsResponseSchema, body, label).items;
  }

  async *#fetchPageNumberStream<Item>(
    { url, schema, label, operation }: PagedList<z.ZodType<{ items?: Item[]; count?: number }>>,
    token: string,
    options: RaindropStreamOptions,
  ): AsyncGenerator<readonly Item[], void> {
    const pageSize = normalizePageSize(options.perpage);
    let totalFetched = 0;
    for (let pageNumber = 0; pageNumber < RAINDROP_MAX_PAGES && !this.#signal.aborted; pageNumber++) {
      const params = buildPageParams(pageNumber, pageSize, options);
      const body = await this.#service.fetch(url, token, operation, params);
      const { items = [], count: totalItems } = validateRaindropApiResponse(schema, body, label);
      const itemCount = items.length;
      totalFetched += itemCount;
      const hasMore = computeHasMore(totalItems, itemCount, pageSize, totalFetched);
      const goesOn = options.onPage?.({ pageNumber, itemCount, totalFetched, totalItems, hasMore }) !== false;
      if (itemCount > 0) yield items;
      if (!hasMore || !goesOn) return;
    }
  }
}

function dedupeCollections(collections: readonly RaindropCollection[]): readonly RaindropCollection[] {
  // A child's own entry knows its parent.
  return [...new Map(collections.map((collection) => [collection._id, collection])).values()];
}

function normalizePageSize(perpage = MAX_PAGE_SIZE): number {
  return Math.min(Math.max(Math.trunc(perpage) || MAX_PAGE_SIZE, 1), MAX_PAGE_SIZE);
}

function buildPageParams(page: number, perpage: number, options: RaindropStreamOptions) {
  const { sort, search, nested } = options;
  return { page, perpage, sort, search, nested };
}

/** A page may be shorter than it could be. Where the service counts, only that tells the end. */
function computeHasMore(
  totalItems: number | undefined,
  itemCount: number,
  pageSize: number,
  totalFetched: number,
): boolean {
  if (itemCount === 0) return false;
  return totalItems === undefined ? itemCount >= pageSize : totalFetched < totalItems;
}
