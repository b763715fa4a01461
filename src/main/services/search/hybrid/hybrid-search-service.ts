/*
 * Answers a search in a vault by running one search for the words and one for the meaning side by
 * side, and merging both lists by rank. The merged candidates are then loaded as results, grouped
 * if a flag asks for it, and reported in an event. The named queries on the vault pass through one
 * private method, which checks access and quota before a reader gets them. A failure of the search
 * by meaning becomes a limitation in the answer, except for a denied permission, which fails the
 * whole search, as does a failed search by word. Nothing is kept between searches but the parts
 * passed in and a logger.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { vaultDatabaseNames } from "../../../database/vault-names.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import type {
  VaultQueryAnswer,
  VaultQueryName,
  VaultQueryRequest,
} from "../../data-grid/reader/vault-queries.ts";
import type { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import { queryVectorsViaWorker } from "../../embeddings/query/lance-db-worker-tasks.ts";
import type { QueryEmbeddings } from "../../embeddings/query/lazy-query-embedding.ts";
import { NothingEmbeddedError } from "../../embeddings/query/nothing-embedded-error.ts";
import { SecureStorageLockedError } from "../../embeddings/query/secure-storage-locked-error.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { VectorAPI } from "../../vectors/vector-api.ts";
import { VectorPermissionDeniedError } from "../../vectors/vector-errors.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { VectorQueryResult } from "../../vectors/vector-record.ts";
import {
  type PublishClusterEvent,
  publishSearchOutcome,
  type SearchOutcome,
} from "../clusters/search-cluster-detected.ts";
import type {
  HybridSearch,
  HybridSearchFilters,
  HybridSearchRequest,
  HybridSearchResponse,
} from "../hybrid-search.ts";
import { mergeWithRrf, type RrfCandidate } from "../ranking/merge-with-rrf.ts";
import type { HybridFtsHit, MeaningHit, ResultsAnswer } from "./hybrid-search-queries.ts";

/**
 * What the service works with. Several parts are narrowed to the one method that is called, so
 * small objects are enough to stand for them.
 */
export interface HybridSearchParts {
  readonly queryEmbeddingService: Pick<QueryEmbeddings, "embedQuery">;
  readonly vectorInfra: VectorInfrastructure;
  readonly dbInfra: DatabaseInfrastructure;
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly readers: Pick<VaultReaders, "read">;
  /**
   * Without it, searches work the same and no event is built.
   */
  readonly publishClusterEvent?: PublishClusterEvent | undefined;
  /** How long an answer waits for each step of the search by meaning: a service that is down may leave its callers hanging. */
  readonly patienceMs?: number;
}

/** A text with the block that shows it. */
export type FoundVector = VectorQueryResult & { readonly hit: MeaningHit };

/**
 * At most as many results as were asked for, in the order of closeness that the vector store gave.
 */
export interface FoundVectors {
  readonly results: readonly FoundVector[];
  /** What the query was embedded with. */
  readonly modelKey: string;
}

/**
 * Either the results with their model key, or an empty list with a null key and a `limitation`.
 */
interface MeaningAnswer {
  readonly results: readonly FoundVector[];
  readonly modelKey: string | null;
  readonly limitation?: string;
}

/** What both lists hold may stand further down in each of them. */
const SEARCHED_PER_RESULT = 3;
/** A model on this computer may have to be loaded first. */
const DEFAULT_PATIENCE_MS = 15_000;
/**
 * Vectors know nothing of times, nor of what no search shows, such as instructions that stand in each conversation. Where
 * too few of the closest are left, so many times as many are looked at, up to what a vector store gives at once.
 */
const VECTORS_GROWTH = 8;
/**
 * Also ends the search for more: a round that has asked for this many is the last.
 */
const MOST_VECTORS = 4096;
const CLUSTERING_FLAG = "search-clustering-enabled";

/**
 * Finds blocks of a vault by word and by meaning, and joins both into one list. Where there is no search by meaning, the
 * answer holds what was found by word, and says so in its limitations.
 */
export class HybridSearchService implements HybridSearch {
  readonly #parts: HybridSearchParts;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.hybrid-search");

  constructor(parts: HybridSearchParts) {
    this.#parts = parts;
  }

  /**
   * Both lists are ranked on their own, and results are loaded only for what is left after the
   * merge. Rejects if the vault may not be read, but not when embeddings or vectors fail.
   */
  async search(context: ExecutionContext, request: HybridSearchRequest): Promise<HybridSearchResponse> {
    const startedAt = performance.now();
    const { vaultId, query, limit, semanticWeight } = request;
    // A limit of 20 takes 60 from each list and keeps up to 60 candidates. The surplus also fills
    // the places of candidates that fall away on loading.
    const depth = limit * SEARCHED_PER_RESULT;
    // Run together, so a slow embedding does not hold up the words. The search by meaning turns
    // its failures into an answer, so apart from a denied permission it can't make this reject.
    const [byWord, byMeaning] = await Promise.all([
      this.runFtsSearch(context, vaultId, query, depth, request),
      this.#searchByMeaning(context, request, depth),
    ]);
    // Ranks start at 1 and follow the order of each list. The shared key is what makes a block
    // found both ways one candidate with two ranks. The weights add up to 1: a `semanticWeight` of
    // 0.25 leaves 0.75 for the words.
    const candidates = mergeWithRrf(
      byWord.map((hit, index) => ({ id: keyOf(hit), rank: index + 1, originalScore: hit.rank })),
      byMeaning.results.map(({ hit, score }, index) => ({
        id: keyOf(hit),
        rank: index + 1,
        originalScore: score,
      })),
      { limit: depth, ftsWeight: 1 - semanticWeight, vectorWeight: semanticWeight },
    );
    const isClustered = getFlagCache().isEnabled(CLUSTERING_FLAG);
    // Candidates carry keys alone, so the hits of both lists go along to give back the row ids. A
    // block in both lists has the same id twice, which does no harm.
    const hits = [...byWord, ...byMeaning.results.map(({ hit }) => hit)];
    const answer = await this.#loadResults(context, request, candidates, hits, isClustered);
    // A missing limitation becomes an empty list, which `flat` removes, while a single string
    // stays as it is.
    const limitations = [byMeaning.limitation ?? [], answer.clusterPass?.limitations ?? []].flat();
    const response: HybridSearchResponse = {
      data: [...answer.data],
      meta: {
        totalResults: answer.data.length,
        ftsResultCount: byWord.length,
        vectorResultCount: byMeaning.results.length,
        candidatePool: candidates.length,
        searchDurationMs: Math.round(performance.now() - startedAt),
        modelKey: byMeaning.modelKey,
        ...describeClusters(answer),
        ...(limitations.length > 0 && { limitations }),
      },
    };
    // Comes last because the event is built from the finished response.
    this.publishClusterDetectedEvent(vaultId, query, response, answer);
    return response;
  }

  /** The blocks that hold the words, the best first. */
  async runFtsSearch(
    context: ExecutionContext,
    vaultId: string,
    query: string,
    limit: number,
    { filters, view }: Pick<HybridSearchRequest, "filters" | "view"> = {},
  ): Promise<readonly HybridFtsHit[]> {
    // The scope tells the query what this reader may see, which can be less for an agent than for
    // the user.
    const reader = readingScopeOf({ ctx: context }, vaultId);
    const search = { query, limit, filters, reader };
    const { hits, normalizations } = await this.#read(context, vaultId, "wordHits", search, view);
    if (normalizations.length > 0) {
      this.#logger.info("hybrid-search FTS query normalized", { vaultId, normalizations });
    }
    return hits;
  }

  /** The texts that are closest in meaning, of those that a search shows. */
  async runVectorSearch(
    context: ExecutionContext,
    vaultId: string,
    query: string,
    collectionType: string,
    nResults: number,
    filters: HybridSearchFilters = {},
  ): Promise<FoundVectors> {
    // The order matters: availability, then permission, then the embedding, then the vectors.
    // Rejects on failure; it is the caller that falls back to the words.
    const { vectorInfra, queryEmbeddingService } = this.#parts;
    const { collectionManager, permissionChecker } = vectorInfra;
    // Nothing is embedded for somebody who may not search.
    vectorInfra.assertAvailable();
    permissionChecker.checkCollectionAccess(
      context,
      collectionManager.resolve(vaultId, collectionType),
      "read",
    );
    const { embedding, modelKey } = await this.#inTime(queryEmbeddingService.embedQuery(vaultId, query));
    // Opened once before the loop, so that datastore ids are translated once, however many rounds
    // follow.
    const findNearest = await this.#openVectors(context, vaultId, collectionType, embedding, filters);
    // Each round asks again from the closest on and replaces the results of the round before.
    // Starting from 60, the counts are 60, 480, 3840 and 4096.
    for (let count = nResults; ; count = Math.min(count * VECTORS_GROWTH, MOST_VECTORS)) {
      const nearest = await this.#inTime(findNearest(count));
      const results = await this.#findHits(context, vaultId, nearest, filters);
      // Stops when enough hits are left, when the store gave fewer than asked and so has no more,
      // or when the cap is reached. In the last two cases the list may be shorter than `nResults`,
      // or empty.
      if (results.length >= nResults || nearest.length < count || count >= MOST_VECTORS) {
        return { results: results.slice(0, nResults), modelKey };
      }
    }
  }

  /** Tells how the results were grouped. Never fails. */
  publishClusterDetectedEvent(
    vaultId: string,
    query: string,
    { data, meta }: HybridSearchResponse,
    { clusterPass, clusteringMs }: Pick<ResultsAnswer, "clusterPass" | "clusteringMs">,
  ): void {
    const { publishClusterEvent } = this.#parts;
    if (!publishClusterEvent) return;
    // The response leaves these fields out when there is nothing to tell, so the defaults fill
    // them in again.
    const { clusters = [], ambiguousMiddle = false, limitations = [] } = meta;
    // `hasClustered` looks at the pass and not at the clusters, which keeps a pass that found no
    // groups apart from one that did not run.
    const search: SearchOutcome = {
      vaultId,
      query,
      clusters,
      ambiguousMiddle,
      limitations,
      resultCount: data.length,
      surface: "search-modal",
      primitive: "hybrid",
      hasClustered: clusterPass !== undefined,
      latencyMs: clusteringMs,
    };
    publishSearchOutcome(search, publishClusterEvent, this.#logger);
  }

  /** Without it, the words still find what they find. */
  async #searchByMeaning(
    context: ExecutionContext,
    { vaultId, query, filters }: HybridSearchRequest,
    nResults: number,
  ): Promise<MeaningAnswer> {
    try {
      return await this.runVectorSearch(context, vaultId, query, "blocks", nResults, filters);
    } catch (error) {
      // A refusal is no outage: passed off as a limitation, it would look like a search that
      // merely lacks its vectors.
      if (error instanceof VectorPermissionDeniedError) throw error;
      const limitation = limitationOf(error);
      // Services may repeat what they were asked.
      const reason = sanitizeErrorText(messageOf(error).replaceAll(query, "[query]"));
      this.#logger.warn("A search goes by word alone", { vaultId, limitation, reason });
      // With an empty list the merge goes on with the words alone.
      return { results: [], modelKey: null, limitation };
    }
  }

  /**
   * The time counts for each promise passed in, not for the search as a whole. With the default,
   * an embedding and two rounds of vectors may take up to 45 seconds together.
   */
  #inTime<Answer>(answer: Promise<Answer>): Promise<Answer> {
    const { patienceMs = DEFAULT_PATIENCE_MS } = this.#parts;
    return withinTime(patienceMs, "The search by meaning takes too long", answer);
  }

  /**
   * Prepares all that stays the same between rounds and returns a function that needs just the
   * count.
   */
  async #openVectors(
    context: ExecutionContext,
    vaultId: string,
    collectionType: string,
    embedding: readonly number[],
    { datastoreIds }: HybridSearchFilters,
  ): Promise<(nResults: number) => Promise<readonly VectorQueryResult[]>> {
    const { vectorInfra, workerPool, dbInfra } = this.#parts;
    // This provider is queried without the datastore filter. `#findHits` applies the filters
    // afterwards, which may leave few hits and lead to another round.
    if (vectorInfra.provider.name === "sqlite-vec") {
      const vectors = new VectorAPI(context, vectorInfra);
      return (nResults) => vectors.query(collectionType, { vaultId, embedding, nResults });
    }
    const services = { workerPool, connectionManager: dbInfra.connectionManager };
    const collectionName = vectorInfra.collectionManager.resolve(vaultId, collectionType);
    // Filters name datastores by row id, but vectors carry their guids. With no filter this stays
    // undefined and the key is left out below; an empty list is truthy and still goes along as a
    // filter.
    const datastoreGuids =
      datastoreIds && (await this.#read(context, vaultId, "datastoreGuids", datastoreIds));
    return (nResults) =>
      queryVectorsViaWorker(services, vaultId, collectionName, {
        embedding,
        nResults,
        ...(datastoreGuids && { datastoreIds: datastoreGuids }),
      });
  }

  /**
   * Looks up the block behind each vector and drops those that the filters or the reader's scope
   * rule out.
   */
  async #findHits(
    context: ExecutionContext,
    vaultId: string,
    nearest: readonly VectorQueryResult[],
    filters: HybridSearchFilters,
  ): Promise<readonly FoundVector[]> {
    // The name alone is not enough, since blocks of several datastores may share it; the guid
    // decides between them.
    const found = nearest.map(({ metadata: { blockId, datastoreId } }) => ({
      sourceUid: blockId,
      datastoreGuid: datastoreId,
    }));
    const reader = readingScopeOf({ ctx: context }, vaultId);
    const hits = await this.#read(context, vaultId, "meaningHits", { found, filters, reader });
    // Answers are matched by position, so the query has to give one entry for each vector, in the
    // same order, with an empty one for what is not shown. The order of closeness survives.
    return nearest.flatMap((result, index) => {
      const hit = hits[index];
      return hit ? { ...result, hit } : [];
    });
  }

  async #loadResults(
    context: ExecutionContext,
    { vaultId, query, limit }: HybridSearchRequest,
    candidates: readonly RrfCandidate[],
    hits: readonly (HybridFtsHit | MeaningHit)[],
    isClustered: boolean,
  ): Promise<ResultsAnswer> {
    // Nothing was found, so there is nothing to read or group. The missing `clusterPass` then
    // counts as no clustering.
    if (candidates.length === 0) return { data: [], clusteringMs: 0 };
    // Leads from the merge key back to the row id. For a block that is gone the id is undefined,
    // and the candidate is passed on without one.
    const blockIds = new Map(hits.map((hit) => [keyOf(hit), hit._id]));
    // Passes on the candidates in merged order together with the smaller `limit`, so the cut to
    // the wanted number comes after the query has dropped or joined some of them, such as cells of
    // one table.
    return this.#read(context, vaultId, "joinedResults", {
      query,
      candidates: candidates.map(({ id, rrfScore, vectorScore, matchSource }) => ({
        rrfScore,
        vectorScore,
        matchSource,
        blockId: blockIds.get(id),
      })),
      limit,
      isClustered,
    });
  }

  /** Fails where the context may not read the vault. */
  async #read<Name extends VaultQueryName>(
    context: ExecutionContext,
    vaultId: string,
    name: Name,
    request: VaultQueryRequest<Name>,
    view?: string,
  ): Promise<VaultQueryAnswer<Name>> {
    // The checks throw before anything is read, and a refused read is not tracked against the
    // quota. Access is checked on the "block" table, whichever query is named.
    const { dbInfra, readers } = this.#parts;
    const { connectionManager, permissionChecker, quotaEnforcer } = dbInfra;
    const database = vaultDatabaseNames(vaultId).blocks;
    permissionChecker.checkTableAccess(context, database, "block", "read");
    quotaEnforcer.checkQuota(context);
    quotaEnforcer.trackQuery(context, database, "read");
    return readers.read(connectionManager.getDatabasePath(database), name, request, { view });
  }
}

/** Blocks of several datastores may have the same name. */
function keyOf({ _id, source_uid: uid }: HybridFtsHit | MeaningHit): string {
  // A block with id 7 gets the key "7". One without an id gets "gone " and its name, which can't
  // clash with a number.
  return _id === undefined ? `gone ${uid}` : `${_id}`;
}

/**
 * Timeouts, network errors and whatever else has no class of its own here end up in the last case.
 */
function limitationOf(error: unknown): string {
  if (error instanceof SecureStorageLockedError) return "cloud-semantic-search-secure-storage-locked";
  if (error instanceof NothingEmbeddedError) return "semantic-search-nothing-embedded";
  return "semantic-search-unavailable";
}

/**
 * The result is spread into `meta`, so an empty object adds no fields at all.
 */
function describeClusters({ clusterPass }: ResultsAnswer): Partial<HybridSearchResponse["meta"]> {
  if (!clusterPass) return {};
  const { clusters, permissiveClusters, ambiguousMiddle } = clusterPass;
  // An ambiguous middle is reported even without clusters; `clusters` is then an empty list beside
  // the permissive ones.
  if (clusters.length === 0 && !ambiguousMiddle) return {};
  return {
    clusters: [...clusters],
    ...(ambiguousMiddle && { ambiguousMiddle, permissiveClusters: [...permissiveClusters] }),
  };
}
