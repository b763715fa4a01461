/*
 * Asks the memory of a vault about a prompt and reduces the answer to counts, owners, a reason and
 * a token estimate. Missing vaults and empty budgets end the work before any search. What is found
 * is then checked item by item against the run's authority, and only admitted items count as
 * selected and enter the estimate. Failures of the search or of the estimate are logged and
 * replaced by a weaker answer, so they don't stop the run.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { ProjectionSource } from "../../../../vault-query/projections/projection-source.ts";
import type { ScopeAuthority } from "../../scope/build-scope-authority.ts";
import type { ContextOwner } from "../../scope/find-owner-boundary-violations.ts";
import type { ScopeParams, ScopeTimeRange } from "../../scope/scope-params.ts";
import { isAdmitted } from "../is-admitted.ts";
import { estimateCoarsely, projectForBudget } from "../project-for-budget.ts";
import { RetrievalSelectionReason, type RetrievalSlotInput } from "../receipt/slot-input.ts";
import type { IMemoryRetrieval, RetrievalRequest, RetrievalResult } from "./memory-retrieval.ts";
import { ProductionMemoryRetrieval, type RetrievalSelection } from "./production-memory-retrieval.ts";

export interface RetrievalSlotRequest {
  readonly memoryRetrieval: IMemoryRetrieval;
  readonly vaultId?: string | undefined;
  /** In tokens. */
  readonly retrievalBudget: number;
  readonly effectiveScopeParams?: ScopeParams | undefined;
  readonly scopeAuthority: ScopeAuthority;
  readonly prompt: string;
  readonly executionId: string;
  readonly limit?: number | undefined;
}

/**
 * Keeps a result and its owner together once they are matched, so that later steps don't depend on
 * two lists staying in line.
 */
interface OwnedResult {
  readonly result: RetrievalResult;
  readonly owner: ContextOwner;
}

const DEFAULT_LIMIT = 8;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.retrieval-slot");

/** Counts what the vault holds about a question, as far as the run may read it. The model gets none of it. */
export async function hydrateRetrievalSlot(
  request: RetrievalSlotRequest,
): Promise<RetrievalSlotInput | undefined> {
  const { vaultId, retrievalBudget, effectiveScopeParams, scopeAuthority: authority, executionId } = request;
  // Undefined means that there was no source to ask, unlike an empty selection, which has a
  // reason.
  if (!vaultId) return undefined;
  if (retrievalBudget <= 0) return selectNothing(RetrievalSelectionReason.BUDGET_ZERO);
  let selection: RetrievalSelection;
  try {
    selection = await retrieve(request, vaultId);
  } catch (error) {
    const details = { executionId, vaultId, error: messageOf(error) };
    logger.warn("Retrieval hydration failed; degrading to empty selection", details);
    return selectNothing(RetrievalSelectionReason.BACKEND_ERROR);
  }
  const { results, owners, reason } = selection;
  // Results and owners are matched by their position, so both lists must have the same order. A
  // result without an owner at its index is dropped here and counts as omitted.
  const admitted = results.flatMap((result, index): OwnedResult[] => {
    const owner = owners[index];
    const isReadable = owner && isAdmitted("retrieval", owner, { authority, vaultId, effectiveScopeParams });
    return isReadable ? [{ result, owner }] : [];
  });
  const omitted = results.length - admitted.length;
  if (admitted.length === 0) {
    // If things were found but all refused, the reason of the search would mislead: two keyword
    // hits, both refused, give scope-denied with omitted 2. If nothing was found, the reason of
    // the search stays.
    return selectNothing(omitted > 0 ? RetrievalSelectionReason.SCOPE_DENIED : reason, omitted);
  }
  return {
    selected: admitted.length,
    omitted,
    reason,
    tokenEstimate: estimateSize(admitted.map(toSource), retrievalBudget),
    owners: admitted.map(({ owner }) => owner),
  };
}

function selectNothing(reason: RetrievalSelectionReason, omitted = 0): RetrievalSlotInput {
  return { selected: 0, omitted, tokenEstimate: 0, owners: [], reason };
}

/** Of results whose origin is unknown, none will be admitted. */
async function retrieve(
  { memoryRetrieval, prompt, limit = DEFAULT_LIMIT, effectiveScopeParams: scopeParams }: RetrievalSlotRequest,
  vaultId: string,
): Promise<RetrievalSelection> {
  // Only this class can also tell the owners. Other implementations go through the plain interface
  // below and get an empty owner list, which makes the caller refuse all their results.
  if (memoryRetrieval instanceof ProductionMemoryRetrieval) {
    // The range goes along twice: as ISO texts in the request, and in its original form within the
    // scope parameters.
    const timeRange = scopeParams?.timeRange && toIsoRange(scopeParams.timeRange);
    return memoryRetrieval.retrieveWithOwners(prompt, { vaultId, limit, timeRange }, { scopeParams });
  }
  const results = await memoryRetrieval.retrieve(prompt, { vaultId, limit });
  const { NO_HITS, FTS5_RANK_RECENCY } = RetrievalSelectionReason;
  return { results, owners: [], reason: results.length === 0 ? NO_HITS : FTS5_RANK_RECENCY };
}

function toIsoRange({ start, end }: ScopeTimeRange): RetrievalRequest["timeRange"] {
  // Compares with undefined and not by truthiness, so that a bound of 0, the start of the epoch,
  // is kept. An open end leaves its key out.
  return {
    ...(start !== undefined && { after: new Date(start).toISOString() }),
    ...(end !== undefined && { before: new Date(end).toISOString() }),
  };
}

function toSource({ result: { content, metadata }, owner }: OwnedResult, index: number): ProjectionSource {
  const { datastoreId, datasourceId, vaultId } = owner;
  // Handles and block ids count from 1, ranks from 0: the first source is S1 with block id 1 and
  // rank 0. The ids are positions in this list, not row ids of the vault.
  return {
    sourceHandle: `S${index + 1}`,
    blockId: index + 1,
    content,
    excerpt: content,
    rank: index,
    metadata: { datastoreId, datasourceId, vaultId },
    ...(metadata.timestamp && { date: metadata.timestamp }),
  };
}

function estimateSize(sources: readonly ProjectionSource[], budget: number): number {
  try {
    return projectForBudget(sources, budget).tokenEstimate;
  } catch (error) {
    const details = { error: messageOf(error) };
    logger.warn("Retrieval projection failed; using coarse token estimate", details);
    // The items were already admitted, so a failed projection costs only the precision of the
    // number and not the selection.
    return estimateCoarsely(sources);
  }
}
