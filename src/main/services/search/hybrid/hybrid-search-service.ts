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
import { getFlagCache } from "../../settings/flag-cache.ts";
import { readingScopeOf } from "../../vault-query/visible-datastores.ts";
import { VectorAPI } from "../../vectors/vector-api.ts";
import { VectorPermissionDeniedError } from "../../vectors/vector-errors.ts";
import type { VectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { VectorQueryResult } from "../../vectors/vector-record.ts";
import { type PublishClusterEvent, publishSearchOutcome } from "../clusters/search-cluster-detected.ts";
import type {
  HybridSearch,
  HybridSearchFilters,
  HybridSearchRequest,
  HybridSearchResponse,
} from "../hybrid-search.ts";
import { mergeWithRrf, type RrfCandidate } from "../ranking/merge-with-rrf.ts";
import type { HybridFtsHit, ResultsAnswer } from "./hybrid-search-queries.ts";

export interface HybridSearchParts {
  readonly queryEmbeddingService: Pick<QueryEmbeddings, "embedQuery">;
  readonly vectorInfra: VectorInfrastructure;
  readonly dbInfra: DatabaseInfrastructure;
  readonly workerPool: Pick<WorkerPoolSubsystem, "runTask">;
  readonly readers: Pick<VaultReaders, "read">;
  readonly publishClusterEvent?: PublishClusterEvent | undefined;
  /** How long an answer waits for the search by meaning: a service that is down may leave its callers hanging. */
  readonly patienceMs?: number;
}

export interface FoundVectors {
  readonly results: readonly VectorQueryResult[];
  /** What the query was embedded with. */
  readonly modelKey: string;
}

interface MeaningAnswer {
  readonly results: readonly VectorQueryResult[];
  readonly modelKey: string | null;
  readonly limitation?: string;
}

/** What both lists hold may stand further down in each of them. */
const SEARCHED_PER_RESULT = 3;
/** A model on this computer may have to be loaded first. */
const DEFAULT_PATIENCE_MS = 15_000;
/** Vectors know nothing of times: many are looked at to find some from the right one. */
const NARROWED_VECTORS = 1000;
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

  async search(context: ExecutionContext, request: HybridSearchRequest): Promise<HybridSearchResponse> {
    const startedAt = performance.now();
    const { vaultId, query, limit, semanticWeight, filters } = request;
    const depth = limit * SEARCHED_PER_RESULT;
    const [byWord, byMeaning] = await Promise.all([
      this.runFtsSearch(context, vaultId, query, depth, request),
      this.#searchByMeaning(context, request, filters ? NARROWED_VECTORS : depth),
    ]);
    const candidates = mergeWithRrf(
      byWord.map((hit, index) => ({ id: hit.source_uid, rank: index + 1, originalScore: hit.rank })),
      byMeaning.results.map(({ metadata, score }, index) => ({
        ...{ id: metadata.blockId, rank: index + 1, originalScore: score },
      })),
      {
        // Some of them are left out, and others lead to the same table.
        limit: filters ? depth + NARROWED_VECTORS : depth,
        ftsWeight: 1 - semanticWeight,
        vectorWeight: semanticWeight,
      },
    );
    const isClustered = getFlagCache().isEnabled(CLUSTERING_FLAG);
    const answer = await this.#loadResults(context, request, candidates, byWord, isClustered);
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
    const reader = readingScopeOf({ ctx: context }, vaultId);
    const search = { query, limit, filters, reader };
    const { hits, normalizations } = await this.#read(context, vaultId, "wordHits", search, view);
    if (normalizations.length > 0) {
      this.#logger.info("hybrid-search FTS query normalized", { vaultId, normalizations });
    }
    return hits;
  }

  /** The texts that are closest in meaning. */
  async runVectorSearch(
    context: ExecutionContext,
    vaultId: string,
    query: string,
    collectionType: string,
    nResults: number,
    { datastoreIds }: HybridSearchFilters = {},
  ): Promise<FoundVectors> {
    const { vectorInfra, queryEmbeddingService, workerPool, dbInfra } = this.#parts;
    const { collectionManager, permissionChecker, provider } = vectorInfra;
    // Nothing is embedded for somebody who may not search.
    vectorInfra.assertAvailable();
    const collectionName = collectionManager.resolve(vaultId, collectionType);
    permissionChecker.checkCollectionAccess(context, collectionName, "read");
    const { embedding, modelKey } = await queryEmbeddingService.embedQuery(vaultId, query);
    if (provider.name === "sqlite-vec") {
      const vectors = new VectorAPI(context, vectorInfra);
      return { results: await vectors.query(collectionType, { vaultId, embedding, nResults }), modelKey };
    }
    const { connectionManager } = dbInfra;
    const services = { workerPool, connectionManager };
    const datastoreGuids =
      datastoreIds && (await this.#read(context, vaultId, "datastoreGuids", datastoreIds));
    const results = await queryVectorsViaWorker(services, vaultId, collectionName, {
      ...{ embedding, nResults },
      ...(datastoreGuids && { datastoreIds: datastoreGuids }),
    });
    return { results, modelKey };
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
    const { clusters = [], ambiguousMiddle = false, limitations = [] } = meta;
    const search = {
      ...{ vaultId, query, clusters, ambiguousMiddle, limitations, resultCount: data.length },
      ...({ surface: "search-modal", primitive: "hybrid" } as const),
      ...{ hasClustered: clusterPass !== undefined, latencyMs: clusteringMs },
    };
    publishSearchOutcome(search, publishClusterEvent, this.#logger);
  }

  /** Without it, the words still find what they find. */
  async #searchByMeaning(
    context: ExecutionContext,
    { vaultId, query, filters }: HybridSearchRequest,
    nResults: number,
  ): Promise<MeaningAnswer> {
    const { patienceMs = DEFAULT_PATIENCE_MS } = this.#parts;
    try {
      const search = this.runVectorSearch(context, vaultId, query, "blocks", nResults, filters);
      return await withinTime(patienceMs, "The search by meaning takes too long", search);
    } catch (error) {
      if (error instanceof VectorPermissionDeniedError) throw error;
      const limitation = limitationOf(error);
      // Services may repeat what they were asked.
      const reason = sanitizeErrorText(messageOf(error).replaceAll(query, "[query]"));
      this.#logger.warn("A search goes by word alone", { vaultId, limitation, reason });
      return { results: [], modelKey: null, limitation };
    }
  }

  async #loadResults(
    context: ExecutionContext,
    { vaultId, limit, filters }: HybridSearchRequest,
    candidates: readonly RrfCandidate[],
    byWord: readonly HybridFtsHit[],
    isClustered: boolean,
  ): Promise<ResultsAnswer> {
    if (candidates.length === 0) return { data: [], clusteringMs: 0 };
    // Of a source that was imported twice, the better match counts.
    const blockIds = new Map(byWord.toReversed().map((hit) => [hit.source_uid, hit._id]));
    return this.#read(context, vaultId, "joinedResults", {
      candidates: candidates.map(({ id, rrfScore, vectorScore, matchSource }) => ({
        ...{ id, rrfScore, vectorScore, matchSource, blockId: blockIds.get(id) },
      })),
      ...{ limit, filters },
      isClustered,
      reader: readingScopeOf({ ctx: context }, vaultId),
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
    const { dbInfra, readers } = this.#parts;
    const { connectionManager, permissionChecker, quotaEnforcer } = dbInfra;
    const database = vaultDatabaseNames(vaultId).blocks;
    permissionChecker.checkTableAccess(context, database, "block", "read");
    quotaEnforcer.checkQuota(context);
    quotaEnforcer.trackQuery(context, database, "read");
    return readers.read(connectionManager.getDatabasePath(database), name, request, { view });
  }
}

function limitationOf(error: unknown): string {
  if (error instanceof SecureStorageLockedError) return "cloud-semantic-search-secure-storage-locked";
  if (error instanceof NothingEmbeddedError) return "semantic-search-nothing-embedded";
  return "semantic-search-unavailable";
}

function describeClusters({ clusterPass }: ResultsAnswer): Partial<HybridSearchResponse["meta"]> {
  if (!clusterPass) return {};
  const { clusters, permissiveClusters, ambiguousMiddle } = clusterPass;
  if (clusters.length === 0 && !ambiguousMiddle) return {};
  return {
    clusters: [...clusters],
    ...(ambiguousMiddle && { ambiguousMiddle, permissiveClusters: [...permissiveClusters] }),
  };
}
