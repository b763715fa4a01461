/*
 * Reads a vault search either as a single page or page after page. The exhaustive walk follows the
 * cursor of each page, gathers the hits without repeats in WalkedPages and stops at the end of the
 * search, at a limit, on a failure or when cancelled. What was already read is kept: an error or a
 * cancellation is thrown only while there are no results. The answer then carries the reason for
 * stopping and, where there is more, the cursor to go on from.
 */
import { setImmediate as afterOtherWork } from "node:timers/promises";
import type {
  VaultSearchHit,
  VaultSearchRequest,
  VaultSearchResult,
} from "../../search/full-text/vault-search-service.ts";

/**
 * The output schema builds its enum from this list, so a new reason is allowed in answers as soon
 * as it stands here.
 */
export const PARTIAL_REASONS = [
  "next-cursor-present",
  "max-pages-reached",
  "max-results-reached",
  "cursor-did-not-advance",
  "service-error",
  "aborted",
] as const;
export type PartialReason = (typeof PARTIAL_REASONS)[number];

export interface VaultSearchWalk {
  readonly search: (request: VaultSearchRequest) => Promise<VaultSearchResult>;
  readonly params: VaultSearchRequest;
  readonly paginationMode: "page" | "exhaustive";
  readonly maxPages: number;
  readonly maxResults: number;
  readonly abortSignal?: AbortSignal | undefined;
}

export interface WalkedSearch extends VaultSearchResult {
  readonly paginationMode: "page" | "exhaustive";
  readonly pageCount: number;
  readonly hasMore: boolean;
  /** Why this is not everything. */
  readonly partialReason?: PartialReason | undefined;
}

const DEFAULT_PAGE_SIZE = 20;
const MAX_PAGE_SIZE = 100;
/**
 * Highest values for the exhaustive walk. A caller may ask for more and gets these.
 */
const MAX_PAGES = 50;
const MAX_RESULTS = 1000;

/** One page, or one after the other until the search or a limit ends. */
export function paginateVaultSearch(walk: VaultSearchWalk): Promise<WalkedSearch> {
  return walk.paginationMode === "page" ? readPage(walk) : readPages(walk);
}

/**
 * The params go to the search unchanged, and its errors reach the caller. A cancellation during
 * the search doesn't throw the page away, it only becomes the reason.
 */
async function readPage({ search, params, abortSignal }: VaultSearchWalk): Promise<WalkedSearch> {
  if (abortSignal?.aborted) throw createAbortError();
  const page = await search(params);
  const hasMore = page.nextCursor !== undefined;
  const partialReason = abortSignal?.aborted ? "aborted" : hasMore ? "next-cursor-present" : undefined;
  return { ...page, paginationMode: "page", pageCount: 1, hasMore, partialReason };
}

async function readPages({ search, params, abortSignal, ...limits }: VaultSearchWalk): Promise<WalkedSearch> {
  // With || a limit of 0 counts as not given and becomes 20, where ?? would keep the 0. A limit of
  // 250 becomes 100.
  const pageSize = clamp(params.limit || DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE);
  const maxPages = clamp(limits.maxPages, MAX_PAGES);
  const maxResults = clamp(limits.maxResults, MAX_RESULTS);
  const walked = new WalkedPages();
  let cursor = params.cursor;
  let partialReason: PartialReason | undefined;
  while (!partialReason) {
    // Kept to see after the page whether the cursor has moved.
    const start = cursor;
    if (abortSignal?.aborted) {
      if (walked.results.length === 0) throw createAbortError();
      partialReason = "aborted";
      break;
    }
    try {
      // The last page asks only for what is missing: with 250 wanted and pages of 100, the third
      // asks for 50. It can't be 0, as the walk stops once maxResults is reached.
      const limit = Math.min(pageSize, maxResults - walked.results.length);
      const page = await search({ ...params, limit, cursor });
      walked.add(page);
      // Set only after the page has been added. If the search fails, the cursor still points to
      // the page that is missing.
      cursor = page.nextCursor;
    } catch (error) {
      if (walked.results.length === 0) throw error;
      partialReason = abortSignal?.aborted ? "aborted" : "service-error";
      break;
    }
    // The end of the search comes before the other checks, so a walk that ends just at a limit
    // counts as complete.
    if (cursor === undefined) break;
    // The first reason that holds is given. If none does, other waiting work gets its turn before
    // the next page, and a cancellation that comes in then is seen at the top of the loop.
    if (abortSignal?.aborted) partialReason = "aborted";
    else if (cursor === start) partialReason = "cursor-did-not-advance";
    else if (walked.results.length >= maxResults) partialReason = "max-results-reached";
    else if (walked.pageCount >= maxPages) partialReason = "max-pages-reached";
    else await afterOtherWork();
  }
  return walked.finish(cursor, partialReason);
}

/**
 * Gathers the pages of one walk. Call add for each page in order, then finish once with the last
 * cursor.
 */
class WalkedPages {
  /** What an import adds meanwhile moves others to the next page, where they would come again. */
  readonly #hits = new Map<string, VaultSearchHit>();
  pageCount = 0;
  #searchDurationMs = 0;
  #isUndatedLeftOut = false;
  readonly #scannedDatastoreIds = new Set<number>();
  readonly #normalizations = new Set<string>();

  /**
   * A new array on each call, in the order in which the hits first came.
   */
  get results(): readonly VaultSearchHit[] {
    return [...this.#hits.values()];
  }

  add({ results, searchDurationMs, scannedDatastoreIds, normalizations, ...page }: VaultSearchResult): void {
    // One page that left out something undated is enough for the whole walk.
    this.#isUndatedLeftOut ||= page.isUndatedLeftOut ?? false;
    this.pageCount += 1;
    // A hit that comes again replaces the earlier one but keeps its place in the order.
    for (const hit of results) this.#hits.set(`${hit.vaultId}:${hit.blockId}`, hit);
    this.#searchDurationMs += searchDurationMs;
    for (const id of scannedDatastoreIds) this.#scannedDatastoreIds.add(id);
    for (const change of normalizations) this.#normalizations.add(change);
  }

  /**
   * The total is the number of different hits, not the sum of the pages' totals, which would count
   * repeats.
   */
  finish(nextCursor: string | undefined, partialReason: PartialReason | undefined): WalkedSearch {
    const { results, pageCount } = this;
    return {
      results,
      ...(nextCursor !== undefined && { nextCursor }),
      totalResults: results.length,
      searchDurationMs: this.#searchDurationMs,
      scannedDatastoreIds: [...this.#scannedDatastoreIds],
      normalizations: [...this.#normalizations],
      ...(this.#isUndatedLeftOut && { isUndatedLeftOut: true }),
      paginationMode: "exhaustive",
      pageCount,
      hasMore: nextCursor !== undefined,
      partialReason,
    };
  }
}

/**
 * The lowest value is 1, so a limit of 0 or less still lets one page or one result through.
 */
function clamp(value: number, highest: number): number {
  return Math.min(Math.max(value, 1), highest);
}

/**
 * Callers can tell a cancellation from a failure by the name AbortError, which the platform's own
 * aborts carry too.
 */
function createAbortError(): Error {
  return Object.assign(new Error("Lexical search aborted"), { name: "AbortError" });
}
