import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
  FtsSearchRequest,
  FtsSearchResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { ask } from "../bridge/ask.ts";
import { type Hit, toHits } from "./hits.ts";
import { toQuery } from "./search-text.ts";

export interface Search {
  /** As it was typed. */
  readonly text: string;
  /** None: everywhere. */
  readonly datastoreIds?: readonly number[];
  /** Milliseconds since the epoch. */
  readonly time?: { readonly start: number; readonly end: number };
  /** Rather than the best matches. */
  readonly isNewestFirst?: boolean;
}

export interface HitPage {
  readonly hits: readonly Hit[];
  readonly totalCount: number;
  readonly nextOffset?: number;
  /** How the search had to be changed. */
  readonly changes: readonly string[];
}

interface Page {
  /** What shows the answer. */
  readonly view: string;
  readonly limit: number;
  readonly offset: number;
  /** Ends when nobody waits for the answer any more. */
  readonly signal: AbortSignal;
}

const MOST_ANCESTORS = 1000;
const SLOW_MS = 120;
const TYPING_PAUSE_MS = 110;

let latestDurationMs = 0;

/** Finds a page of blocks, with the documents that they belong to. */
export async function searchVault(database: string, search: Search, page: Page): Promise<HitPage> {
  const { view, limit, offset, signal } = page;
  const { text, datastoreIds = [], time } = search;
  const request: FtsSearchRequest = {
    ...{ database, view, query: toQuery(text), pagination: { limit, offset } },
    sorts: search.isNewestFirst ? [{ field: "createdTime", direction: "desc" }] : [],
    // It can hold no more than 66 characters: the window takes excerpts of its own.
    snippetTokens: 1,
    filters: {
      ...(datastoreIds.length > 0 && { datastoreIds }),
      ...(time && { timeRange: { ...time, field: "ctime" } }),
    },
  };
  if (offset === 0) await awaitTyping(signal);
  const askedAt = performance.now();
  const answer = await ask<FtsSearchResponse>(DataGridIpcChannel.FTS_SEARCH, request);
  latestDurationMs = performance.now() - askedAt;
  signal.throwIfAborted();
  const ancestors = await fetchAncestors(database, answer.data);
  return {
    hits: toHits(answer.data, ancestors, text),
    totalCount: answer.totalCount,
    nextOffset: answer.nextOffset,
    changes: answer.normalizations ?? [],
  };
}

/** A very large vault takes longer than the next letter, which would wait until the beginning of its word is found. */
async function awaitTyping(signal: AbortSignal): Promise<void> {
  if (latestDurationMs < SLOW_MS) return;
  await new Promise((resolve) => setTimeout(resolve, TYPING_PAUSE_MS));
  signal.throwIfAborted();
}

async function fetchAncestors(database: string, found: FtsSearchResponse["data"]): Promise<UiBlock[]> {
  const sourceUids = [...new Set(found.flatMap(({ row }) => row.idPath))];
  if (sourceUids.length === 0) return [];
  const request: DataGridQueryRequest = {
    ...{ database, entity: "blocks" },
    filters: [
      { field: "sourceUid", operator: "in", value: sourceUids },
      { field: "datastoreId", operator: "in", value: [...new Set(found.map(({ row }) => row.datastoreId))] },
    ],
    sorts: [{ field: "_id", direction: "asc" }],
    pagination: { limit: MOST_ANCESTORS },
  };
  return (await ask<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, request)).data;
}
