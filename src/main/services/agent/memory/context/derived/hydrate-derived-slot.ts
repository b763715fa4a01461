/*
 * Turns what a provider knows into a slot of counts, owners and an estimate of tokens, without any
 * text. The provider's answer is first brought into the form of an aggregation, then its owners
 * are checked against the run's scope, and those admitted are trimmed to the budget. Each fact is
 * represented by its owner, so filtering owners means filtering facts. The reason says at which
 * step an empty selection came about.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { ScopeAuthority } from "../../scope/build-scope-authority.ts";
import type { ScopeParams } from "../../scope/scope-params.ts";
import { isAdmitted } from "../is-admitted.ts";
import { DerivedSelectionReason, type DerivedSlotInput, NO_FACTS } from "../receipt/slot-input.ts";
import type { DerivedContext, DerivedContextRequest, IDerivedContextProvider } from "./derived-context.ts";
import { type DerivedAggregation, DerivedContextProvider } from "./derived-context-provider.ts";
import { type DerivedTokens, trimDerivedToBudget } from "./trim-derived-to-budget.ts";

export interface DerivedSlotRequest {
  readonly derivedProvider?: IDerivedContextProvider | undefined;
  readonly vaultId?: string | undefined;
  /** In tokens. */
  readonly derivedBudget: number;
  readonly effectiveScopeParams?: ScopeParams | undefined;
  readonly scopeAuthority: ScopeAuthority;
  readonly prompt: string;
  readonly agentId: string;
  readonly threadId: string;
  readonly executionId: string;
}

const { BUDGET_ZERO, BACKEND_ERROR, SCOPE_DENIED, AGGREGATION } = DerivedSelectionReason;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.derived-slot");

/** Counts what is known of the user's situation, as far as the run may know of it. It goes to no model from here. */
export async function hydrateDerivedSlot(request: DerivedSlotRequest): Promise<DerivedSlotInput | undefined> {
  const { derivedProvider, vaultId, derivedBudget, effectiveScopeParams, prompt: query } = request;
  const { scopeAuthority: authority, agentId, threadId, executionId } = request;
  // No vault or provider means no slot, not an empty one.
  if (!vaultId || !derivedProvider) return undefined;
  // Comes before the provider is asked, so that a slot without room costs no reading.
  if (derivedBudget <= 0) return selectNothing(BUDGET_ZERO);
  let aggregation: DerivedAggregation;
  try {
    const scopeParams = effectiveScopeParams ?? {};
    // The `await` keeps a rejection within the `try`. A `DerivedContextProvider` reports failed
    // reads in `backendErrors`, so the `catch` matters above all for other providers.
    aggregation = await aggregate(derivedProvider, { vaultId, agentId, threadId, query, scopeParams });
  } catch (error) {
    const details = { executionId, vaultId, error: messageOf(error) };
    logger.warn("Derived hydration failed; degrading to empty selection", details);
    return selectNothing(BACKEND_ERROR);
  }
  const { owners, factCounts, backendErrors } = aggregation;
  // Failed reads decide the reason only if nothing at all was found. With a single fact left, the
  // slot goes on as usual.
  if (owners.length === 0) {
    const reason = backendErrors.length > 0 ? BACKEND_ERROR : DerivedSelectionReason.NO_FACTS;
    return selectNothing(reason, { factCounts });
  }
  const admitted = owners.filter((owner) =>
    isAdmitted("derived", owner, { authority, vaultId, effectiveScopeParams }),
  );
  // `factCounts` still tells what was found, though none of it may be used.
  if (admitted.length === 0) return selectNothing(SCOPE_DENIED, { factCounts, omitted: owners.length });
  const kept = trimDerivedToBudget(countTokens(aggregation), factCounts, admitted, derivedBudget);
  // `omitted` covers the facts that were denied as well as those trimmed: of 4 owners with 3
  // admitted and 2 kept, it is 2.
  return {
    selected: kept.owners.length,
    omitted: owners.length - kept.owners.length,
    ...kept,
    reason: AGGREGATION,
  };
}

/**
 * The details are spread last, so they replace the zeros and `NO_FACTS`.
 */
function selectNothing(
  reason: DerivedSelectionReason,
  details: Partial<Pick<DerivedSlotInput, "factCounts" | "omitted">> = {},
): DerivedSlotInput {
  return { selected: 0, omitted: 0, tokenEstimate: 0, owners: [], factCounts: NO_FACTS, reason, ...details };
}

/**
 * An aggregation knows more than a context, such as the label and failed reads, so it is taken
 * directly where the provider offers it. For others it is rebuilt from their context.
 */
async function aggregate(
  provider: IDerivedContextProvider,
  request: DerivedContextRequest,
): Promise<DerivedAggregation> {
  if (provider instanceof DerivedContextProvider) return provider.aggregate(request);
  return aggregationFromDerivedContext(await provider.getRelevantContext(request), request.vaultId);
}

/**
 * Projects have to come first among the owners, as in the provider's own aggregation, because
 * trimming drops from the end. A `currentTask` isn't taken for a label, and errors can't be seen
 * from a context, so both stay empty.
 */
function aggregationFromDerivedContext(context: DerivedContext, vaultId: string): DerivedAggregation {
  const { activeProjects, userPreferences } = context;
  // The keys are the texts of the preferences; their values aren't needed to count them.
  const preferences = Object.keys(userPreferences.domainPreferences);
  return {
    context,
    owners: [
      ...activeProjects.map(({ id }) => ({ vaultId, projectId: id })),
      ...preferences.map(() => ({ vaultId })),
    ],
    factCounts: { projects: activeProjects.length, preferences: preferences.length, vaultLabels: 0 },
    vaultLabel: null,
    activeProjectId: null,
    backendErrors: [],
  };
}

/**
 * Texts are estimated one by one and then added up by kind. Of a project its name and summary
 * count, of a preference its key but not the details, and a missing label gives 0.
 */
function countTokens({ context, vaultLabel }: DerivedAggregation): DerivedTokens {
  const { activeProjects, userPreferences } = context;
  const sumOf = (texts: readonly string[]) => texts.reduce((sum, text) => sum + estimateTokens(text), 0);
  return {
    projects: sumOf(activeProjects.map(({ name, summary }) => `${name} ${summary}`)),
    preferences: sumOf(Object.keys(userPreferences.domainPreferences)),
    vaultLabels: sumOf(vaultLabel ? [vaultLabel] : []),
  };
}
