/*
 * Writes the card on which a user allows an action, and prices the run that the card describes.
 * The engine decision comes first: only a remote engine leads to a token estimate, a cost and a
 * description of the destination. That destination is put at the end of the card's affects text,
 * where it can later be matched against an engine to tell whether this very service and model were
 * allowed. The cost estimate also serves callers that have no card.
 */
import type { ApprovalText } from "../../../../../../shared/actions/approval-payload.ts";
import { supposeModelInfo } from "../../../../../../shared/models/model-table.ts";
import { getStaticModelInfo } from "../../../../../../shared/models/static-models.ts";
import { estimateModelCost } from "../../../agent/budgets/cost-calculator.ts";
import { UTILITY_TASKS } from "../../../local-models/utility/utility-tasks.ts";
import type { AugmentationDescriptor } from "../augment-actions.ts";
import { type EngineDecision, type RemoteEngine, withoutProvider } from "../engine-choice.ts";

export interface EgressDisclosureParts {
  readonly resolveEngineDecision: () => Promise<EngineDecision>;
  readonly estimateInputTokens: (blockIds: readonly number[]) => Promise<number>;
}

/**
 * Up to four decimals, because a run may cost less than a cent: 0.00123 is shown as $0.0012.
 */
const dollars = new Intl.NumberFormat("en-US", {
  style: "currency",
  currency: "USD",
  maximumFractionDigits: 4,
});

/** Tells whoever allows an action where the text of the blocks goes, and what that costs. */
export async function buildEgressApprovalPayload(
  descriptor: AugmentationDescriptor,
  blockIds: readonly number[],
  { resolveEngineDecision, estimateInputTokens }: EgressDisclosureParts,
): Promise<ApprovalText> {
  const { actionId, name: action, description } = descriptor;
  // A decision that fails is treated like a local one: the card then has no affects text, so
  // isNamedOn matches no engine on it.
  const engine = await resolveEngineDecision().catch(() => undefined);
  if (engine?.kind !== "remote") return { action, description };
  const { providerKind, providerModelId } = engine;
  const inputTokens = await estimateInputTokens(blockIds).catch(() => 0);
  const cost = dollars.format(estimateRunCost(descriptor, engine, inputTokens));
  const blocks = `${blockIds.length} block(s)`;
  return {
    action,
    summary: `Remote augmentation — sends ${blocks} to ${providerKind}`,
    description: `Runs ${actionId} on a remote ${providerKind} model (${providerModelId}). Block content is sent to the provider over the network (egress). Estimated cost for this run: ~${cost}.`,
    affects: blocks + tellWhereTo(engine),
    impact: `Network egress to ${providerKind}; estimated cost ~${cost}.`,
  };
}

/** Whether somebody has just allowed exactly this service and model to get the texts. */
export const isNamedOn = (card: Pick<ApprovalText, "affects"> | undefined, engine: RemoteEngine): boolean =>
  card?.affects?.endsWith(tellWhereTo(engine)) === true;

/**
 * Both the card and isNamedOn must go through this text, since the one is compared with the other.
 * For openai and gpt-5.4 it ends in "openai (gpt-5.4)", so another model of the same provider
 * doesn't match.
 */
const tellWhereTo = ({ providerKind, providerModelId }: RemoteEngine): string =>
  ` → ${providerKind} (${providerModelId})`;

/** In US dollars. A translation is about as long as its text, a summary never longer. */
export function estimateRunCost(
  { task = "translate" }: Pick<AugmentationDescriptor, "task">,
  { providerKind, providerModelId }: RemoteEngine,
  promptTokens: number,
): number {
  // Models are looked up by their bare id: "openai:gpt-5.5" becomes "gpt-5.5".
  const modelId = withoutProvider(providerModelId);
  // For 10,000 prompt tokens a translation is priced with 10,000 written tokens, a summary with no
  // more than its output limit.
  const completionTokens =
    task === "summarize" ? Math.min(promptTokens, UTILITY_TASKS.summarize.maxOutputTokens) : promptTokens;
  const model = getStaticModelInfo(modelId) ?? supposeModelInfo(providerKind, modelId);
  return estimateModelCost(model, { promptTokens, completionTokens });
}
