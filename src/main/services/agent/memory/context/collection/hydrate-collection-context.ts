/*
 * Resolves a collection by its guid and renders its blocks as text within a token budget. Between
 * these two steps, sources outside the scope's time range are dropped together with their owners.
 * A failure to resolve or to render is logged and turned into a result instead of being thrown, so
 * the caller can go on without the collection. The reason in the result tells the empty selections
 * apart.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import type { DatastoreScope } from "../../../../../database/context/datastore-scope.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { CollectionService, ResolvedCollection } from "../../../../collections/collection-service.ts";
import { tellEntry } from "../../../../collections/resolution/tell-entry.ts";
import { toReadingScope } from "../../../../reading-scope/reading-scope.ts";
import { type HasTool, type ReadsOn, readOnBy, tellPart } from "../../../../vault-query/reading/tell-part.ts";
import type { ScopeParams } from "../../scope/scope-params.ts";
import { isWithinTimeRange } from "../is-within-time-range.ts";
import { estimateCoarsely, projectForBudget } from "../project-for-budget.ts";
import { type BlockContextSlotInput, CollectionContextReason } from "../receipt/slot-input.ts";

export interface CollectionContextRequest {
  readonly collectionService: Pick<CollectionService, "resolveCollection">;
  readonly vaultId?: string | undefined;
  readonly collectionGuid: string;
  /** In tokens. */
  readonly collectionBudget: number;
  readonly effectiveScopeParams?: ScopeParams | undefined;
  readonly threadId?: string | undefined;
  readonly datastoreScope?: DatastoreScope | undefined;
  readonly executionId: string;
  readonly hasTool: HasTool;
}

type Rendering = Pick<BlockContextSlotInput, "renderedContext" | "citationMap" | "tokenEstimate">;
type Sources = Extract<ResolvedCollection, { success: true }>["projectionSources"];

/** What searches find is cited as "S1" in the same answer. */
const HANDLE_PREFIX = "N";
/**
 * Holds for the service, which is told it as `mostOfEach`, and for `tellEntry` alike. The
 * projection gets twice as much, so that its own limit doesn't cut an entry a second time.
 */
const MOST_CHARACTERS_OF_ENTRY = 2000;
/**
 * A rough rate that turns the budget into room for the service: 500 tokens give 2000 characters.
 */
const CHARACTERS_PER_TOKEN = 4;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.collection-context");

/** The blocks of the collection that a conversation is about, as its model reads them. */
export async function hydrateCollectionContext(
  request: CollectionContextRequest,
): Promise<BlockContextSlotInput | undefined> {
  const { vaultId, collectionBudget, collectionGuid, executionId } = request;
  // Without a vault there is no slot at all, which differs from an empty selection with a reason.
  if (!vaultId) return undefined;
  // Nothing is resolved without a budget, yet the text is still built with `goesOn` and offset 0,
  // as for a collection of which nothing has been read. The token estimate stays 0.
  if (collectionBudget <= 0) {
    const renderedContext = tellPart("", { goesOn: true, readsOn: readOnFrom(0, request) });
    return { ...selectNothing(CollectionContextReason.BUDGET_ZERO), renderedContext };
  }
  let resolved: ResolvedCollection;
  try {
    // The `await` has to stay within the `try`: if the promise were handed on as it is, its
    // rejection would get past the `catch`.
    resolved = await resolveForRun(request, vaultId);
  } catch (error) {
    const details = { executionId, vaultId, error: messageOf(error) };
    logger.warn("Collection context hydration failed; degrading to empty", details);
    return selectNothing(CollectionContextReason.BACKEND_ERROR);
  }
  // An unknown guid is an answer and not a failure, so it is logged for debugging only and gets
  // its own reason.
  if (!resolved.success) {
    const details = { executionId, vaultId, collectionGuid, error: resolved.error };
    logger.debug("Collection context: guid did not resolve", details);
    return selectNothing(CollectionContextReason.NOT_FOUND);
  }
  const { projectionSources, owners, receipt } = resolved;
  // Kept as flags by position, because `owners` is matched to `projectionSources` by index and has
  // to be filtered in the same way. With flags true, false, true, the first and third of both
  // lists stay.
  const isReadable = projectionSources.map((source) =>
    isWithinTimeRange(source, request.effectiveScopeParams?.timeRange),
  );
  const sources = projectionSources.filter((_, index) => isReadable[index]);
  const { tombstoned } = receipt;
  // Adds what the time range took away to what the service had left out: 2 omitted there and 7 of
  // 10 sources in range make 2 + 10 - 7 = 5.
  const omitted = receipt.omitted + projectionSources.length - sources.length;
  if (sources.length === 0) {
    const { ALL_OMITTED, NO_LIVE_BLOCKS } = CollectionContextReason;
    // If anything was omitted or tombstoned, the collection had blocks that can't be shown;
    // otherwise it had none to begin with. Both counts replace the zeros of `selectNothing`, so
    // they must come after it.
    return { ...selectNothing(omitted + tombstoned > 0 ? ALL_OMITTED : NO_LIVE_BLOCKS), omitted, tombstoned };
  }
  // `selected` counts the sources that are in the time range, not those that the budget lets into
  // the text.
  return {
    selected: sources.length,
    omitted,
    tombstoned,
    owners: owners.filter((_, index) => isReadable[index]),
    reason: CollectionContextReason.RESOLVED,
    ...render(sources, request),
  };
}

function selectNothing(reason: CollectionContextReason): BlockContextSlotInput {
  return {
    selected: 0,
    omitted: 0,
    tombstoned: 0,
    tokenEstimate: 0,
    owners: [],
    reason,
    renderedContext: "",
    citationMap: {},
  };
}

function resolveForRun(
  {
    collectionService,
    collectionGuid,
    collectionBudget,
    effectiveScopeParams,
    datastoreScope,
  }: CollectionContextRequest,
  vaultId: string,
): Promise<ResolvedCollection> {
  const reader = toReadingScope(true, datastoreScope, vaultId);
  // `most` limits all entries together and `mostOfEach` a single one, both in characters.
  const room = { most: collectionBudget * CHARACTERS_PER_TOKEN, mostOfEach: MOST_CHARACTERS_OF_ENTRY };
  const scope = { reader, effectiveScopeParams, datastoreScope, room };
  return collectionService.resolveCollection(vaultId, collectionGuid, scope);
}

/**
 * The offset is the number of blocks already told: 3 included blocks lead to offset 3, and a
 * budget of zero to offset 0.
 */
function readOnFrom(offset: number, { collectionGuid, hasTool }: CollectionContextRequest): ReadsOn {
  return readOnBy(hasTool, "collection.resolve", `guid ${collectionGuid}, offset ${offset}`);
}

/**
 * Its result is spread into one whose reason is already RESOLVED. That reason stays even if the
 * projection throws; the text is then empty.
 */
function render(sources: Sources, request: CollectionContextRequest): Rendering {
  const { collectionBudget, hasTool } = request;
  try {
    const entries = sources.map((source) => ({
      ...source,
      content: tellEntry(source, hasTool, MOST_CHARACTERS_OF_ENTRY),
    }));
    const projection = projectForBudget(entries, collectionBudget, {
      citationPolicy: { handlePrefix: HANDLE_PREFIX },
      // They are short enough, and what is said of the rest doesn't count.
      contentPolicy: { maxCharsPerSource: 2 * MOST_CHARACTERS_OF_ENTRY },
    });
    const { renderedContext, citationMap, tokenEstimate, includedBlockIds } = projection;
    const { length: count } = includedBlockIds;
    // Fewer included blocks than sources means that the budget ran out, and the text then has to
    // say that it goes on.
    return {
      renderedContext: tellPart(renderedContext, {
        goesOn: count < sources.length,
        readsOn: readOnFrom(count, request),
      }),
      citationMap,
      tokenEstimate,
    };
  } catch (error) {
    const details = { error: messageOf(error) };
    logger.warn("Collection context projection failed; using coarse estimate", details);
    // Works on the sources, since `entries` exists only within the `try` and may be what failed.
    return { renderedContext: "", citationMap: {}, tokenEstimate: estimateCoarsely(sources) };
  }
}
