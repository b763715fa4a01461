import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { FoundEntries, FtsSearchRequest } from "../../../../shared/data-grid/data-grid-requests.ts";
import { explainSearch } from "../../../../shared/search/explain-search.ts";
import { toQuery } from "../../../../shared/search/query-text.ts";
import { ask } from "../bridge/ask.ts";
import { writeLog } from "../bridge/write-log.ts";
import { fetchAncestors } from "./fetch-ancestors.ts";
import { type Hit, toHits } from "./hits.ts";
import { firstPlace, NEAR, type Place, placeBehind } from "./place.ts";
import type { MeaningLack } from "./search-by-meaning.ts";
import { hasSeveralParts, mayGoOn } from "./search-text.ts";

export interface Search {
  /** As it was typed. */
  readonly text: string;
  /** A block, to find what is close to its text. */
  readonly near?: number;
  /** None: everywhere. */
  readonly datastoreIds?: readonly number[];
  /** Milliseconds since the epoch. */
  readonly time?: { readonly start: number; readonly end: number };
  /** Rather than the best matches. */
  readonly isNewestFirst?: boolean;
  /** Nothing but what holds the words as they were typed. */
  readonly isExact?: true;
}

export interface HitPage {
  readonly hits: readonly Hit[];
  readonly totalCount: number;
  /** Missing behind the last page. */
  readonly next?: Place | undefined;
  /** Where the search differs from what was typed. */
  readonly notes: readonly string[];
  /** Nothing holds all words: these texts hold some of them. */
  readonly isAnyWord?: true;
  /** How the text begins that something close was looked for. */
  readonly subject?: string;
  /** Why that could not go by meaning. */
  readonly lack?: MeaningLack;
}

export interface Page {
  /** What shows the answer. */
  readonly view: string;
  readonly limit: number;
  readonly from: Place;
  /** Ends when nobody waits for the answer any more. */
  readonly signal: AbortSignal;
}

/** A very large vault takes longer than the next letter, which would wait until the beginning of its word is found. */
const SLOW_MS = 120;
const TYPING_PAUSE_MS = 110;
const SHORT_WORD_PAUSE_MS = 500;
/** Who is still typing doesn't want to know yet what holds some of the words. */
const FINISHED_PAUSE_MS = 250;

let latestDurationMs = 0;

/** Finds the first blocks, be they only close to the search, with the documents that they belong to. */
export async function searchVault(
  database: string,
  search: Search,
  page: Omit<Page, "from">,
): Promise<HitPage> {
  const { text } = search;
  const { signal } = page;
  const typingPauseMs = latestDurationMs < SLOW_MS ? 0 : TYPING_PAUSE_MS;
  await pause(mayGoOn(text) ? SHORT_WORD_PAUSE_MS : typingPauseMs, signal);
  const askedAt = performance.now();
  let answer = await findPage(database, search, { ...page, from: firstPlace(search) });
  latestDurationMs = performance.now() - askedAt;
  while (answer.hits.length === 0 && answer.next) {
    answer = await findPage(database, search, { ...page, from: answer.next });
  }
  if (answer.hits.length > 0 || !hasSeveralParts(text)) return answer;
  await pause(FINISHED_PAUSE_MS, signal);
  const near = await findPage(database, search, { ...page, from: NEAR });
  return near.hits.length > 0 ? { ...near, isAnyWord: true } : answer;
}

async function pause(durationMs: number, signal: AbortSignal): Promise<void> {
  if (durationMs > 0) await new Promise((resolve) => setTimeout(resolve, durationMs));
  signal.throwIfAborted();
}

export async function findPage(database: string, search: Search, page: Page): Promise<HitPage> {
  const { text } = search;
  const { signal } = page;
  signal.throwIfAborted();
  const answer = await ask(DataGridIpcChannel.FTS_SEARCH, toRequest(database, search, page));
  signal.throwIfAborted();
  const ancestors = await fetchAncestors(
    database,
    answer.data.map(({ row }) => row),
  );
  return {
    hits: toHits(answer.data, ancestors, text),
    totalCount: answer.totalCount,
    next: placeBehind(page.from, answer),
    notes: explainSearch(toQuery(text), answer.normalizations ?? []),
  };
}

/** How much the search finds, which takes longer than to find the first of it. */
export async function countFinds(database: string, search: Search, view: string): Promise<FoundEntries> {
  const { entries } = await ask(DataGridIpcChannel.FTS_SEARCH, {
    ...toRequest(database, search, { view, limit: 1, from: { offset: 0 } }),
    countsEntries: true,
  });
  return entries!;
}

function toRequest(
  database: string,
  { text, datastoreIds = [], time, isNewestFirst, isExact }: Search,
  { view, limit, from: { finds, offset } }: Omit<Page, "signal">,
): FtsSearchRequest {
  return {
    database,
    view,
    query: toQuery(text),
    pagination: { limit, offset },
    finds,
    sorts: isNewestFirst ? [{ field: "time", direction: "desc" }] : [],
    isForPeople: !isExact,
    // It can hold no more than 66 characters: the window takes excerpts of its own.
    snippetTokens: 1,
    filters: {
      ...(datastoreIds.length > 0 && { datastoreIds }),
      ...(time && { timeRange: { ...time, field: "time" } }),
    },
  };
}

/** Ends the search that a view still waits for. Everything else that is read of the vault would wait for it. */
export async function stopSearch(database: string, view: string): Promise<void> {
  const request: FtsSearchRequest = {
    database,
    view,
    query: "",
    sorts: [],
    pagination: { limit: 1, offset: 0 },
  };
  try {
    await ask(DataGridIpcChannel.FTS_SEARCH, request);
  } catch (error) {
    writeLog("info", "A search was not stopped, or a newer one has done that", { error });
  }
}
