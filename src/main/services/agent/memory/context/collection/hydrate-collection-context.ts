import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import type { DatastoreScope } from "../../../../../database/context/datastore-scope.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { CollectionService, ResolvedCollection } from "../../../../collections/collection-service.ts";
import { toReadingScope } from "../../../../reading-scope/reading-scope.ts";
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
}

type Rendering = Pick<BlockContextSlotInput, "renderedContext" | "citationMap" | "tokenEstimate">;
type Sources = Extract<ResolvedCollection, { success: true }>["projectionSources"];

/** What searches find is cited as "S1" in the same answer. */
const HANDLE_PREFIX = "N";
const MOST_UNREAD_NAMED = 20;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.collection-context");

/** The blocks of the collection that a conversation is about, as its model reads them. */
export async function hydrateCollectionContext(
  request: CollectionContextRequest,
): Promise<BlockContextSlotInput | undefined> {
  const { vaultId, collectionBudget, collectionGuid, executionId } = request;
  if (!vaultId) return undefined;
  if (collectionBudget <= 0) return selectNothing(CollectionContextReason.BUDGET_ZERO);
  let resolved: ResolvedCollection;
  try {
    resolved = await resolveForRun(request, vaultId);
  } catch (error) {
    const details = { executionId, vaultId, error: messageOf(error) };
    logger.warn("Collection context hydration failed; degrading to empty", details);
    return selectNothing(CollectionContextReason.BACKEND_ERROR);
  }
  if (!resolved.success) {
    const details = { executionId, vaultId, collectionGuid, error: resolved.error };
    logger.debug("Collection context: guid did not resolve", details);
    return selectNothing(CollectionContextReason.NOT_FOUND);
  }
  const { projectionSources, owners, receipt } = resolved;
  const isReadable = projectionSources.map((source) =>
    isWithinTimeRange(source, request.effectiveScopeParams?.timeRange),
  );
  const sources = projectionSources.filter((_, index) => isReadable[index]);
  const { tombstoned } = receipt;
  const omitted = receipt.omitted + projectionSources.length - sources.length;
  if (sources.length === 0) {
    const { ALL_OMITTED, NO_LIVE_BLOCKS } = CollectionContextReason;
    return { ...selectNothing(omitted + tombstoned > 0 ? ALL_OMITTED : NO_LIVE_BLOCKS), omitted, tombstoned };
  }
  return {
    selected: sources.length,
    omitted,
    tombstoned,
    owners: owners.filter((_, index) => isReadable[index]),
    reason: CollectionContextReason.RESOLVED,
    ...render(sources, collectionBudget),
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
  { collectionService, collectionGuid, effectiveScopeParams, datastoreScope }: CollectionContextRequest,
  vaultId: string,
): Promise<ResolvedCollection> {
  const reader = toReadingScope(true, datastoreScope, vaultId);
  const scope = { reader, effectiveScopeParams, datastoreScope };
  return collectionService.resolveCollection(vaultId, collectionGuid, scope);
}

/** Otherwise a small model would take what it reads for the whole collection. */
function describeUnread(unread: readonly string[], count: number): string {
  if (unread.length === 0) return "";
  const ids = unread.slice(0, MOST_UNREAD_NAMED).join(", ");
  return `[Only ${count - unread.length} of the ${count} entries of this collection had room here. The next ones can be read as the documents with the ids ${ids}.]`;
}

function render(sources: Sources, budget: number): Rendering {
  try {
    const projection = projectForBudget(sources, budget, { handlePrefix: HANDLE_PREFIX });
    const { renderedContext, citationMap, tokenEstimate, includedBlockIds } = projection;
    const unread = sources
      .map(({ blockId }) => String(blockId))
      .filter((id) => !includedBlockIds.includes(id));
    return {
      renderedContext: [renderedContext, describeUnread(unread, sources.length)].filter(Boolean).join("\n\n"),
      citationMap,
      tokenEstimate,
    };
  } catch (error) {
    const details = { error: messageOf(error) };
    logger.warn("Collection context projection failed; using coarse estimate", details);
    return { renderedContext: "", citationMap: {}, tokenEstimate: estimateCoarsely(sources) };
  }
}
