/*
 * Searches one vault for blocks that fit a question and returns them together with their owners
 * and the reason for the outcome. A query with words goes to the full-text search, a blank one to
 * the newest blocks within a time window. Both paths first refuse a scope that grants no
 * datastores, then turn the scope into row ids, and answer a failed read with an empty selection.
 * Results and owners are built from the same list in the same order, and callers rely on that to
 * match them by index. The methods of the plain interface return the results alone.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../../../database/context/execution-context.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { VaultActionParts } from "../../../../block-navigation/vault-action-parts.ts";
import {
  type VaultSearchHit,
  VaultSearchService,
} from "../../../../search/full-text/vault-search-service.ts";
import type { ContextOwner } from "../../scope/find-owner-boundary-violations.ts";
import { normalizeScopeIdList, type ScopeParams } from "../../scope/scope-params.ts";
import { isWithinTimeRange } from "../is-within-time-range.ts";
import { RetrievalSelectionReason } from "../receipt/slot-input.ts";
import type { IMemoryRetrieval, RetrievalRequest, RetrievalResult } from "./memory-retrieval.ts";
import { type RecentBlock, readRecentBlocks } from "./read-recent-blocks.ts";

export interface RetrievalOptions {
  readonly scopeParams?: ScopeParams | undefined;
  /** The active user's without it. */
  readonly executionContext?: ExecutionContext | undefined;
}

export interface RetrievalSelection {
  readonly results: readonly RetrievalResult[];
  /** Where each of the results comes from. */
  readonly owners: readonly ContextOwner[];
  readonly reason: RetrievalSelectionReason;
}

export interface ProductionMemoryRetrievalParts extends VaultActionParts {
  readonly options?: {
    /** How old a block may be that is found only because it is new. */
    readonly recencyWindowDays?: number;
    /**
     * Used only where a request brings no limit of its own.
     */
    readonly defaultLimit?: number;
  };
}

const DAY_MS = 24 * 60 * 60_000;
const RECENCY_WINDOW_DAYS = 30;
const DEFAULT_LIMIT = 8;
const MAX_LIMIT = 100;

/** Finds blocks by the words of a question, or the newest ones where there are no words. */
export class ProductionMemoryRetrieval implements IMemoryRetrieval {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.retrieval");
  readonly #parts: ProductionMemoryRetrievalParts;
  readonly #search: VaultSearchService;

  constructor(parts: ProductionMemoryRetrievalParts) {
    this.#parts = parts;
    this.#search = new VaultSearchService(parts);
  }

  async semanticSearch(): Promise<never> {
    // As an async method it rejects its promise and does not throw at the call.
    throw new Error(
      "ProductionMemoryRetrieval.semanticSearch is deferred. Semantic retrieval waits until embeddings cover the vault.",
    );
  }

  async keywordSearch(query: string, request: RetrievalRequest): Promise<readonly RetrievalResult[]> {
    // Unlike retrieve, this passes the query on untrimmed and stays with the keyword search even
    // if the query is blank.
    return (await this.#runKeywordSearch(query, request)).results;
  }

  async getRecent(request: RetrievalRequest): Promise<readonly RetrievalResult[]> {
    return (await this.#runRecency(request)).results;
  }

  async retrieve(query: string, request: RetrievalRequest): Promise<readonly RetrievalResult[]> {
    return (await this.retrieveWithOwners(query, request)).results;
  }

  /** Never fails: what can't be read is not found. */
  async retrieveWithOwners(
    query: string,
    request: RetrievalRequest,
    options: RetrievalOptions = {},
  ): Promise<RetrievalSelection> {
    const words = query.trim();
    return words ? this.#runKeywordSearch(words, request, options) : this.#runRecency(request, options);
  }

  async #runKeywordSearch(
    query: string,
    { vaultId, limit, timeRange }: RetrievalRequest,
    { scopeParams = {}, executionContext }: RetrievalOptions = {},
  ): Promise<RetrievalSelection> {
    // Must come before the search: an empty list of datastores is a refusal here, and the caller
    // should see that as the reason and not a lack of hits.
    if (grantsNothing(scopeParams)) return findNothing(RetrievalSelectionReason.SCOPE_DENIED);
    try {
      const { results } = await this.#search.search({
        query,
        vaultId,
        executionContext,
        limit: this.#toLimit(limit),
        ...toRowIds(scopeParams),
        ...timeRange,
        // What is found is for a model, whoever asks.
        surface: "mcp",
        failOnSearchError: true,
      });
      // The search goes by the last change, a scope perhaps by when something was made.
      const hits = results.filter((hit) => isWithinTimeRange(hit, scopeParams.timeRange));
      // Counts after the time filter, so hits that all lie outside the scope's range also end as
      // no-hits.
      if (hits.length === 0) return findNothing(RetrievalSelectionReason.NO_HITS);
      return {
        results: hits.map(keywordHitToRetrievalResult),
        owners: hits.map(({ datastoreId, datasourceId, vaultId: hitVaultId }) => ({
          vaultId: vaultId || hitVaultId,
          datastoreId: String(datastoreId),
          datasourceId: datasourceId ? String(datasourceId) : null,
        })),
        reason: RetrievalSelectionReason.FTS5_RANK_RECENCY,
      };
    } catch (error) {
      // The query is left out of the details, so the words of the question don't get into the log
      // through them.
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("Keyword retrieval backend error — degrading to empty selection", details);
      return findNothing(RetrievalSelectionReason.BACKEND_ERROR);
    }
  }

  async #runRecency(
    { vaultId, limit, timeRange }: RetrievalRequest,
    { scopeParams = {}, executionContext }: RetrievalOptions = {},
  ): Promise<RetrievalSelection> {
    if (grantsNothing(scopeParams)) return findNothing(RetrievalSelectionReason.SCOPE_DENIED);
    // A context given by the caller wins; the active user is looked up only without one. If there
    // is none either, the answer is empty, as there is nobody in whose name to read.
    const context = executionContext ?? (await this.#search.getActiveUserContextForSearch());
    if (!context) return findNothing(RetrievalSelectionReason.NO_HITS);
    const { recencyWindowDays = RECENCY_WINDOW_DAYS } = this.#parts.options ?? {};
    // The infinite defaults let Math.max and Math.min below treat a missing bound as no bound.
    const { start = -Infinity, end = Infinity, field: timeColumn = "ctime" } = scopeParams.timeRange ?? {};
    const windowStart = Date.now() - recencyWindowDays * DAY_MS;
    try {
      // The later start and the earlier end win. A range in the request replaces the window, while
      // a scope alone can only narrow it: with a start 60 days ago and no range in the request,
      // the default window of 30 days still holds. With the same start in both places, blocks up
      // to 60 days old are found.
      const blocks = await readRecentBlocks(context, this.#parts.dbInfra, {
        vaultId,
        timeColumn,
        limit: this.#toLimit(limit),
        ...toRowIds(scopeParams),
        after: Math.max(start, timeRange?.after ? Date.parse(timeRange.after) : windowStart),
        before: Math.min(end, timeRange?.before ? Date.parse(timeRange.before) : Infinity),
      });
      if (blocks.length === 0) return findNothing(RetrievalSelectionReason.NO_HITS);
      // The score only reflects the order: three blocks get 3, 2 and 1. Keyword scores lie on
      // another scale, so the two can't be compared.
      return {
        results: blocks.map((block, index) => recencyRowToRetrievalResult(block, blocks.length - index)),
        owners: blocks.map(({ datastore }) => ({
          vaultId,
          datastoreId: String(datastore),
          datasourceId: null,
        })),
        reason: RetrievalSelectionReason.RECENCY_FALLBACK,
      };
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      this.#logger.warn("Recency retrieval backend error — degrading to empty selection", details);
      return findNothing(RetrievalSelectionReason.BACKEND_ERROR);
    }
  }

  #toLimit(limit = this.#parts.options?.defaultLimit): number {
    // A limit of 0 or NaN falls back to 8, because both are falsy. Others are cut to whole numbers
    // between 1 and 100: 2.9 gives 2, -3 gives 1 and 500 gives 100.
    return Math.min(Math.max(Math.trunc(limit || DEFAULT_LIMIT), 1), MAX_LIMIT);
  }
}

function findNothing(reason: RetrievalSelectionReason): RetrievalSelection {
  return { results: [], owners: [], reason };
}

/** A list without datastores is not the same as no list. */
function grantsNothing({ datastoreIds }: ScopeParams): boolean {
  // Undefined means no restriction. The check runs on the normalized list, the same form that
  // toRowIds later passes to the query.
  return datastoreIds !== undefined && normalizeScopeIdList(datastoreIds).length === 0;
}

function toRowIds({ datastoreIds, projectId }: ScopeParams) {
  // An undefined list stays undefined and must not become an empty one, which would turn no
  // restriction into a refusal. Ids are texts in a scope and numbers in the database.
  return {
    datastoreIds: datastoreIds && normalizeScopeIdList(datastoreIds).map(Number),
    projectId: projectId ? Number(projectId) : undefined,
  };
}

function keywordHitToRetrievalResult({
  snippet,
  title,
  score,
  ctime,
  mtime,
}: VaultSearchHit): RetrievalResult {
  // Takes the last change if it can be parsed, else the creation, else none. Date.parse gives NaN
  // for an unreadable text, which is falsy and so is skipped.
  const timestamp = [mtime, ctime].find((time) => Date.parse(time));
  // A raw score of 1 becomes 0.5 and one of 3 becomes 0.75, so the order of the hits is kept.
  return {
    source: "retrieval",
    content: snippet || title,
    // From 0 to 1, whatever the length of the texts.
    score: score / (1 + score),
    metadata: timestamp ? { timestamp } : {},
  };
}

function recencyRowToRetrievalResult({ content, time }: RecentBlock, score: number): RetrievalResult {
  // An invalid time makes toISOString throw. As this runs inside the caller's try block, the whole
  // read then ends as a backend error.
  return { source: "retrieval", content, score, metadata: { timestamp: new Date(time).toISOString() } };
}
