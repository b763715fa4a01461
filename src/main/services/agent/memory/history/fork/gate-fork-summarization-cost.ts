/*
 * Decides whether the summary of a forked conversation may be paid for. A preview becomes a cost
 * estimate, the shared cost gate compares it with the user's limit, and where consent is needed,
 * either an amount agreed to beforehand or an approval request settles it. Passing outcomes are
 * returned as a verdict, while a refusal is thrown with its code, so a caller that gets a verdict
 * may go on.
 */
import { DEFAULT_COST_PREVIEW_THRESHOLD_USD } from "../../../../../database/context/execution-context-state.ts";
import {
  type ActionCostEstimate,
  estimateCostForAction,
} from "../../../../action-registry/estimate-action-cost.ts";
import {
  type CostPreviewVerdict,
  evaluateCostPreviewGate,
} from "../../../../action-registry/gates/evaluate-cost-preview-gate.ts";
import type { HITLAdapter, HITLApprovalRequest } from "../../../../action-registry/hitl-adapter.ts";
import type { PricedModel } from "../../../budgets/cost-calculator.ts";
import type { ForkSummaryPreview } from "../summaries/build-fork-summary-preview.ts";
import { ForkSummarizationGateError } from "./fork-summarization-gate-error.ts";

export interface ForkCostQuestion {
  readonly preview: ForkSummaryPreview;
  /** Undefined for a model that nobody describes. */
  readonly modelInfo: PricedModel | undefined;
  readonly sourceThreadId: string;
  readonly agentId: string;
  readonly executionId: string;
  /**
   * Falls back to the default limit when left out; 0 is kept as a limit of its own.
   */
  readonly costPreviewThresholdUsd?: number | undefined;
  /** Up to which cost the user has agreed already. */
  readonly acceptedCostUsd?: number | undefined;
  readonly hitlAdapter?: HITLAdapter | undefined;
  readonly actorType?: string | undefined;
}

/**
 * Refusals have no status here, since they are thrown. Skipped has no estimate, as nothing is to
 * be summarized.
 */
export type ForkCostVerdict =
  | { readonly status: "skipped"; readonly thresholdUsd: number }
  | {
      readonly status: "allowed" | "approved";
      readonly thresholdUsd: number;
      readonly estimate: ActionCostEstimate;
    };

const ACTION = {
  actionId: "agent.thread.forkSummary",
  actionName: "Summarize Conversation",
  actionDescription: "Summarize the conversation so far, to go on with it in another model",
};

/** Nothing where nothing will be summed up. */
export function estimateForkSummaryCost(
  { shouldSummarize, estimatedInputTokens, estimatedOutputTokens }: ForkSummaryPreview,
  modelInfo: PricedModel | undefined,
): ActionCostEstimate | undefined {
  if (!shouldSummarize) return undefined;
  const estimatedCost = {
    expectedInputTokens: estimatedInputTokens,
    expectedOutputTokens: estimatedOutputTokens,
    confidence: "medium" as const,
  };
  // For a model without a description the options stay empty; the token counts still go along.
  return estimateCostForAction(
    { sideEffectClass: "read", estimatedCost },
    modelInfo ? { model: modelInfo } : {},
  );
}

/** Asks the user before an expensive summary. Throws when it must not be written. */
export async function gateForkSummarizationCost(question: ForkCostQuestion): Promise<ForkCostVerdict> {
  const thresholdUsd = question.costPreviewThresholdUsd ?? DEFAULT_COST_PREVIEW_THRESHOLD_USD;
  const estimate = estimateForkSummaryCost(question.preview, question.modelInfo);
  if (!estimate) return { status: "skipped", thresholdUsd };
  const userConfig = { costPreviewThresholdUsd: thresholdUsd };
  const verdict = evaluateCostPreviewGate({ estimate, userConfig });
  if (verdict.action === "allow") return { status: "allowed", thresholdUsd, estimate };
  // The gate's reason doubles as the error's code.
  if (verdict.action === "deny") {
    const message = `Fork summarization denied by cost-preview gate (${verdict.reason})`;
    throw new ForkSummarizationGateError(verdict.reason, message);
  }
  const { acceptedCostUsd } = question;
  // An amount agreed to earlier replaces the question but not the check. With 0.10 agreed, an
  // estimate of 0.10 passes and 0.12 is refused, since the consent doesn't cover a higher cost.
  if (acceptedCostUsd === undefined) await askForApproval(question, verdict);
  else if (verdict.estimatedUsd > acceptedCostUsd) {
    const message = "Fork summarization costs more than was agreed to";
    throw new ForkSummarizationGateError("cost-risen", message);
  }
  return { status: "approved", thresholdUsd, estimate };
}

/**
 * Returns without a value on approval and throws otherwise, so the caller has no answer to check.
 */
async function askForApproval(
  question: ForkCostQuestion,
  verdict: Extract<CostPreviewVerdict, { action: "cost-preview-required" }>,
): Promise<void> {
  if (!question.hitlAdapter) {
    const message = "Fork summarization requires cost approval, but HITL is unavailable";
    throw new ForkSummarizationGateError("hitl-unavailable", message);
  }
  const response = await question.hitlAdapter.requestApproval(toApprovalRequest(question, verdict));
  if (response.status === "timed-out") {
    const { timeoutMs } = response;
    const message = "Fork summarization cost approval timed out";
    throw new ForkSummarizationGateError("timed-out", message, { timeoutMs });
  }
  // Whatever isn't an approval counts as a rejection here, so an unforeseen status can't let the
  // cost through. A reason given with the answer is preferred as the message.
  if (response.status !== "approved") {
    const message = response.reason ?? "Fork summarization cost approval rejected";
    throw new ForkSummarizationGateError("rejected", message);
  }
}

/**
 * Builds the question from ids, counts and the estimated cost; the text of the messages isn't part
 * of it. The actor type is "agent" unless the caller gives another.
 */
function toApprovalRequest(
  { preview, sourceThreadId, agentId, executionId, actorType = "agent" }: ForkCostQuestion,
  { estimatedUsd, confidence }: Extract<CostPreviewVerdict, { action: "cost-preview-required" }>,
): HITLApprovalRequest {
  const { modelId, summarizedMessageCount, estimatedInputTokens, estimatedOutputTokens } = preview;
  return {
    ...ACTION,
    input: { sourceThreadId, modelId, summarizedMessageCount, estimatedInputTokens, estimatedOutputTokens },
    actorId: agentId,
    actorType,
    executionId,
    costPreviewData: { actionId: ACTION.actionId, runTotalEstimate: estimatedUsd, confidence },
  };
}
