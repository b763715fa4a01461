import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { vaultDatabaseName } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { enterVault } from "../../block-navigation/enter-vault.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { OWN_TIME, readTimeBound, type TimeBound } from "../../data-grid/queries/time-condition.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { type RefineSearchRequest, type RefineSearchResult, refineToNothing } from "./refine-found-blocks.ts";
import type { FoundVaultText, VaultTextAnswer } from "./search-vault-texts.ts";

export interface VaultSearchRequest {
  /** Words, "phrases", beginnings* and AND, OR, NOT between them. */
  readonly query: string;
  /** At most 100; 20 without it. */
  readonly limit?: number | undefined;
  /** From the page before. */
  readonly cursor?: string | undefined;
  /** Only this one of the context's vaults. */
  readonly vaultId?: string | undefined;
  readonly datastoreIds?: readonly number[] | undefined;
  /** Where no datastores are named: those of this project. */
  readonly projectId?: number | undefined;
  /** ISO 8601 text: what was changed since then. */
  readonly after?: string | undefined;
  readonly before?: string | undefined;
  /** ISO 8601 text: what was written since then, or begins then, if it is an appointment. */
  readonly datedAfter?: string | undefined;
  readonly datedBefore?: string | undefined;
  /** The active user's without it. */
  readonly executionContext?: ExecutionContext | undefined;
  /** Where the question comes from: an AI program outside asks in the user's name. */
  readonly surface?: ActionSurface | undefined;
  readonly abortSignal?: AbortSignal | undefined;
  /** Otherwise a vault that can't be searched is passed over. */
  readonly failOnSearchError?: boolean | undefined;
}

export interface VaultSearchHit extends FoundVaultText {
  readonly vaultId: string;
}

export interface VaultSearchResult {
  readonly results: readonly VaultSearchHit[];
  readonly nextCursor?: string;
  /** How many there are in this page. */
  readonly totalResults: number;
  readonly searchDurationMs: number;
  readonly scannedDatastoreIds: readonly number[];
  /** How the query had to be changed. */
  readonly normalizations: readonly string[];
  /** Whether entries are missing whose date nobody knows. */
  readonly isUndatedLeftOut?: boolean;
}

interface PageStart {
  readonly index: number;
  readonly offset: number;
}

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;

/** Finds blocks by words in all vaults of whoever asks. */
export class VaultSearchService {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.search.vault-search");
  readonly #parts: VaultActionParts;

  constructor(parts: VaultActionParts) {
    this.#parts = parts;
  }

  async search(request: VaultSearchRequest): Promise<VaultSearchResult> {
    const startedAt = performance.now();
    const page = new SearchPage(() => Math.round(performance.now() - startedAt));
    if (typeof request.query !== "string" || request.query.trim() === "") return page.finish();
    throwIfAborted(request.abortSignal);
    const context = request.executionContext ?? (await this.getActiveUserContextForSearch());
    const vaultIds = (context?.environment.vaults ?? [])
      .map(({ id }) => id)
      .filter((id) => !request.vaultId || vaultDatabaseName(id) === vaultDatabaseName(request.vaultId));
    const limit = Math.min(Math.max(request.limit || DEFAULT_LIMIT, 1), MAX_LIMIT);
    const start = readCursor(request.cursor, vaultIds);
    if (!context || !start) return page.finish();

    for (const [index, vaultId] of vaultIds.entries()) {
      if (index < start.index) continue;
      throwIfAborted(request.abortSignal);
      const offset = index === start.index ? start.offset : 0;
      const remaining = limit - page.results.length;
      const answer = await this.#searchVault(context, vaultId, request, { limit: remaining, offset });
      if (!answer) continue;
      page.add(vaultId, answer);
      const nextVaultId = vaultIds[index + 1];
      if (answer.hasMore) return page.finish(`${vaultId}:${offset + remaining}`);
      if (page.results.length >= limit) return page.finish(nextVaultId && `${nextVaultId}:0`);
    }
    return page.finish();
  }

  /** Narrows what was found before. */
  async refineSearch(
    request: RefineSearchRequest,
    allowedVaults: readonly string[] = [],
  ): Promise<RefineSearchResult> {
    const { vaultId } = request;
    if (!vaultId || !allowedVaults.includes(vaultId)) return refineToNothing(request);
    const vault = await enterVault(vaultId, this.#parts);
    if ("obstacle" in vault) {
      const { obstacle, error } = vault;
      if (obstacle === "context-unavailable") {
        this.#logger.error("No active user context for refine search", { error });
      } else {
        this.#logger.error("Failed to resolve vault connection for refine search", { vaultId, error });
      }
      return refineToNothing(request);
    }
    // A search for the assistant is refined by an action, which knows who asks.
    const reader = { isForAi: request.surface === "mcp" };
    return vault.read("refinedBlocks", { ...request, reader });
  }

  async getActiveUserContextForSearch(): Promise<ExecutionContext | undefined> {
    try {
      return await this.#parts.contextService.getActiveUserContext();
    } catch (error) {
      this.#logger.warn("No active user context for search", { error: messageOf(error) });
      return undefined;
    }
  }

  async #searchVault(
    context: ExecutionContext,
    vaultId: string,
    request: VaultSearchRequest,
    page: { readonly limit: number; readonly offset: number },
  ): Promise<VaultTextAnswer | undefined> {
    const { query, datastoreIds, projectId, surface, abortSignal } = request;
    try {
      const search = {
        query,
        ...page,
        datastoreIds,
        projectId,
        times: readTimes(request),
        reader: readingScopeOf({ ctx: context, surface }, vaultId),
      };
      const options = { signal: abortSignal };
      const answer = await this.#parts.threads.read(context, vaultId, "vaultTexts", search, options);
      throwIfAborted(abortSignal);
      return answer;
    } catch (error) {
      if (abortSignal?.aborted) throw createAbortError();
      this.#logger.error("Search error in vault", { vaultId, error: messageOf(error) });
      if (request.failOnSearchError) throw error;
      return undefined;
    }
  }
}

/** Gathers what is found in one vault after the other. */
class SearchPage {
  readonly results: VaultSearchHit[] = [];
  readonly #scannedDatastoreIds = new Set<number>();
  readonly #normalizations = new Set<string>();
  #isUndatedLeftOut = false;
  readonly #elapsedMs: () => number;

  constructor(elapsedMs: () => number) {
    this.#elapsedMs = elapsedMs;
  }

  add(vaultId: string, answer: VaultTextAnswer): void {
    const { found, scannedDatastoreIds, normalizations, isUndatedLeftOut } = answer;
    this.#isUndatedLeftOut ||= isUndatedLeftOut;
    this.results.push(...found.map((text) => ({ vaultId, ...text })));
    for (const id of scannedDatastoreIds) this.#scannedDatastoreIds.add(id);
    for (const change of normalizations) this.#normalizations.add(change);
  }

  finish(nextCursor?: string): VaultSearchResult {
    return {
      results: this.results,
      ...(nextCursor && { nextCursor }),
      totalResults: this.results.length,
      searchDurationMs: this.#elapsedMs(),
      scannedDatastoreIds: [...this.#scannedDatastoreIds],
      normalizations: [...this.#normalizations],
      ...(this.#isUndatedLeftOut && { isUndatedLeftOut: true }),
    };
  }
}

/** One that leads nowhere any more ends the search: from the beginning, everything would come twice. */
function readCursor(cursor: string | undefined, vaultIds: readonly string[]): PageStart | undefined {
  if (!cursor) return { index: 0, offset: 0 };
  const { vaultId = "", offset } = /^(?<vaultId>.+):(?<offset>\d+)$/.exec(cursor)?.groups ?? {};
  const index = vaultIds.indexOf(vaultId);
  return index < 0 ? undefined : { index, offset: Number(offset) };
}

function readTimes({ after, before, datedAfter, datedBefore }: VaultSearchRequest): TimeBound[] {
  const bounds = [
    ["mtime", "gte", after],
    ["mtime", "lte", before],
    [OWN_TIME, "gte", datedAfter],
    [OWN_TIME, "lte", datedBefore],
  ] as const;
  return bounds.flatMap(([field, operator, text]) => {
    if (text === undefined) return [];
    const bound = readTimeBound(field, operator, text);
    if (Number.isNaN(bound.value)) throw new Error(`This is no time: ${text}`);
    return bound;
  });
}

function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw createAbortError();
}

function createAbortError(): Error {
  return Object.assign(new Error("Vault search aborted"), { name: "AbortError" });
}
