import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../action-registry/check-action-vault-access.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { projectBlockMetadata } from "../../block-navigation/project-block-metadata.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import {
  type PublishClusterEvent,
  publishSearchOutcome,
  type SearchOutcome,
} from "../../search/clusters/search-cluster-detected.ts";
import { type VaultSearchHit, VaultSearchService } from "../../search/full-text/vault-search-service.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { answerNothing } from "../answer-nothing.ts";
import { describeExclusions, describeScope, findRequestedDatastores } from "../filtering/filter-predicate.ts";
import { keepKnownTargets } from "../filtering/keep-known-targets.ts";
import { limitUndated } from "../filtering/undated-limitation.ts";
import { redactQuery } from "../redact-query.ts";
import { excerptOf } from "../shorten-content.ts";
import { toBlockUri } from "../to-research-hit.ts";
import { CITABLE_HITS } from "../tool-results/project-vault-hits-for-agent.ts";
import type { LexicalClusters } from "./find-lexical-clusters.ts";
import {
  type LexicalScopePredicate,
  type LexicalSearchHit,
  type LexicalSearchInput,
  LexicalSearchInputSchema,
  type LexicalSearchOutput,
  LexicalSearchOutputSchema,
} from "./lexical-search-schemas.ts";
import { paginateVaultSearch, type WalkedSearch } from "./paginate-vault-search.ts";

export interface LexicalSearchParts extends VaultActionParts {
  readonly publishClusterEvent?: PublishClusterEvent | undefined;
}

interface Clustering extends LexicalClusters {
  readonly hasRun: boolean;
  readonly latencyMs: number;
}

const ACTION_ID = "vault.search.lexical";
const METHOD = "lexical-match";
/** How the search names these predicates. */
const BOUNDS = {
  "edited-after": "after",
  "edited-before": "before",
  "dated-after": "datedAfter",
  "dated-before": "datedBefore",
} as const;
const CLUSTERING_FLAG = "search-clustering-enabled";
const NOT_CLUSTERED: Clustering = {
  clusters: [],
  ambiguousMiddle: false,
  limitations: [],
  hasRun: false,
  latencyMs: 0,
};

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.vault.search-lexical");

export function createLexicalSearchAction(parts: LexicalSearchParts): ActionDefinition {
  const search = new LexicalSearch(parts);
  return defineAction({
    ...MCP_READ_PRESET,
    id: ACTION_ID,
    name: "Lexical Search",
    description:
      "Find blocks of a vault by the words in them, the best matches first: notes, mails, messages, documents and whatever else the user has gathered. Usually the first step of an answer. Each hit shows the part of the text that matches; read the blocks that you rely on before you cite them",
    forPeople: { name: "Search for words" },
    domain: "vault",
    isQuery: true,
    inputSchema: LexicalSearchInputSchema,
    outputSchema: LexicalSearchOutputSchema,
    forModels: CITABLE_HITS,
    vaultScoped: true,
    dataScope: { kind: "datastore-predicate", field: "scope", stripProjectPredicate: true },
    tags: ["block", "search", "lexical", "fts", "read"],
    sanitizeInputForReceipt: redactQuery,
    sanitizeOutputForReceipt: ({ scope, ...output }) => ({
      ...output,
      scope: { ...scope, applied_filters: redactQuery(scope.applied_filters) },
    }),
    execute: (input, invocation) => search.execute(input, invocation),
  });
}

class LexicalSearch {
  readonly #parts: LexicalSearchParts;
  readonly #service: VaultSearchService;

  constructor(parts: LexicalSearchParts) {
    this.#parts = parts;
    this.#service = new VaultSearchService(parts);
  }

  async execute(
    asked: LexicalSearchInput,
    invocation: ActionInvocationContext,
  ): Promise<LexicalSearchOutput> {
    const startedAt = performance.now();
    const { vaultId, query, paginationMode } = asked;
    const failureMessage = "vault.search.lexical: the scope can't be checked";
    const question = { actionId: ACTION_ID, vaultId, invocation, parts: this.#parts, logger, failureMessage };
    const { predicates, limitations: missing } = await keepKnownTargets(question, asked.scope.predicates);
    const input = { ...asked, scope: { predicates: [...predicates] } };
    const scope = describeScope(predicates, { query });
    const fail = (limitation: string, summary: object = {}) => {
      const searchDurationMs = Math.round(performance.now() - startedAt);
      return answerNothing(METHOD, scope, limitation, { searchDurationMs, ...summary });
    };
    if (!checkActionVaultAccess(vaultId, invocation).allowed) return fail("vault-access-denied");

    let found: WalkedSearch;
    try {
      found = await this.#search(input, invocation);
    } catch (error) {
      if (error instanceof Error && error.name === "AbortError") {
        logger.warn("vault.search.lexical aborted before results accumulated", { vaultId });
        const nothing = { pageCount: 0, returnedCount: 0, hasMore: false, partialReason: "aborted" };
        return fail("results-partial:aborted", { paginationMode, ...nothing }) as LexicalSearchOutput;
      }
      logger.error("vault.search.lexical service call failed", { vaultId, error: messageOf(error) });
      return fail("service-error");
    }
    const hits = found.results.map((hit) => toLexicalHit(hit, input.componentEntitiesLimit));
    const exclusions = await this.#explainExclusions(input, invocation);
    const clustering = await this.#findClusters(input, hits, invocation);
    this.#publishOutcome(input, hits, clustering, invocation);

    const { partialReason, nextCursor, searchDurationMs, pageCount, hasMore } = found;
    const { clusters, ambiguousMiddle } = clustering;
    return {
      hits,
      derivation_method: METHOD,
      scope: { ...scope, datastores_searched: [...found.scannedDatastoreIds], excluded: exclusions },
      limitations: [
        ...missing,
        ...found.normalizations,
        ...exclusions,
        ...limitUndated(found.isUndatedLeftOut ?? false),
        ...(partialReason ? [`results-partial:${partialReason}`] : []),
        ...clustering.limitations,
      ],
      summary: {
        searchDurationMs,
        ...(nextCursor !== undefined && { nextCursor }),
        paginationMode,
        pageCount,
        returnedCount: hits.length,
        hasMore,
        ...(partialReason && { partialReason }),
        ...(clusters.length > 0 && { clusters: [...clusters] }),
        ...(ambiguousMiddle && { ambiguousMiddle }),
      },
    };
  }

  #search(input: LexicalSearchInput, { ctx, surface, abortSignal }: ActionInvocationContext) {
    const { vaultId, query, limit, cursor, paginationMode, maxPages, maxResults } = input;
    return paginateVaultSearch({
      search: (request) => this.#service.search(request),
      params: {
        query,
        limit,
        cursor,
        vaultId,
        ...toSearchScope(input.scope.predicates),
        executionContext: ctx,
        surface,
        abortSignal,
        failOnSearchError: true,
      },
      paginationMode,
      maxPages,
      maxResults,
      abortSignal,
    });
  }

  /** Why a datastore that was asked for has given nothing. */
  async #explainExclusions(
    { vaultId, scope }: LexicalSearchInput,
    invocation: ActionInvocationContext,
  ): Promise<string[]> {
    const requested = findRequestedDatastores(scope.predicates);
    if (!requested) return [];
    try {
      const reader = readingScopeOf(invocation, vaultId);
      const internal = await this.#parts.threads.read(invocation.ctx, vaultId, "projectInternalDatastores", {
        reader,
      });
      return describeExclusions(requested, internal);
    } catch (error) {
      const message = "vault.search.lexical: project-datastore lookup failed; scope diagnostic omitted";
      logger.warn(message, { vaultId, error: messageOf(error) });
      return [];
    }
  }

  async #findClusters(
    { vaultId, groupBy }: LexicalSearchInput,
    hits: readonly LexicalSearchHit[],
    { ctx }: ActionInvocationContext,
  ): Promise<Clustering> {
    if (groupBy === "none" || hits.length === 0 || !getFlagCache().isEnabled(CLUSTERING_FLAG)) {
      return NOT_CLUSTERED;
    }
    const startedAt = performance.now();
    const latency = () => ({ hasRun: true, latencyMs: performance.now() - startedAt });
    try {
      const request = { hits: hits.map(({ id, score }) => ({ id, score })), anchorPolicy: groupBy };
      const clusters = await this.#parts.threads.read(ctx, vaultId, "lexicalClusters", request);
      return { ...clusters, ...latency() };
    } catch (error) {
      logger.warn("vault.search.lexical cluster-detection failed", { vaultId, error: messageOf(error) });
      return { ...NOT_CLUSTERED, limitations: ["cluster-detection-failed"], ...latency() };
    }
  }

  #publishOutcome(
    { vaultId, groupBy, query }: LexicalSearchInput,
    hits: readonly LexicalSearchHit[],
    { hasRun, latencyMs, clusters, ambiguousMiddle }: Clustering,
    { executionId, surface = "internal" }: ActionInvocationContext,
  ): void {
    const { publishClusterEvent } = this.#parts;
    if (!publishClusterEvent) return;
    const outcome: SearchOutcome = {
      vaultId,
      surface,
      primitive: "fts",
      groupBy,
      actionInvocationId: executionId,
      query,
      resultCount: hits.length,
      hasClustered: hasRun,
      latencyMs,
      clusters,
      ambiguousMiddle,
    };
    publishSearchOutcome(outcome, publishClusterEvent, logger, "vault.search.lexical cluster-detected");
  }
}

function toSearchScope(predicates: readonly LexicalScopePredicate[]) {
  const scope: Partial<Record<(typeof BOUNDS)[keyof typeof BOUNDS], string>> & {
    datastoreIds?: number[];
    projectId?: number;
  } = {};
  for (const predicate of predicates) {
    switch (predicate.type) {
      case "datastore-in":
        scope.datastoreIds = predicate.datastoreIds;
        break;
      case "project-eq":
        scope.projectId = predicate.projectId;
        break;
      case "edited-after":
      case "edited-before":
      case "dated-after":
      case "dated-before":
        scope[BOUNDS[predicate.type]] = predicate.ts;
        break;
      default:
        throw new Error(`Unknown search-lexical scope predicate variant: ${JSON.stringify(predicate)}`);
    }
  }
  return scope;
}

function toLexicalHit(hit: VaultSearchHit, componentEntitiesLimit: number): LexicalSearchHit {
  const { blockId: id, sourceUid, datastoreId, datastoreName, datasourceName, ctime, mtime } = hit;
  const { title, snippet, score, rootId, metadata, place } = hit;
  return {
    ...place,
    id,
    sourceUid,
    uri: toBlockUri(id),
    datastoreId,
    datastoreName,
    ...(datasourceName && { datasourceName }),
    ctime,
    mtime,
    excerpt: title || excerptOf(snippet),
    snippet,
    score,
    rootAncestorId: rootId ?? id,
    meta: projectBlockMetadata(metadata, { componentEntitiesLimit }),
  };
}
