/*
 * Lets an action run without a cost preview only if its estimate is both low enough and not of low
 * confidence.
 */
import type { Confidence } from "../../../../../shared/actions/action-capabilities.ts";
import type { ActionCostEstimate } from "../estimate-action-cost.ts";

export type CostPreviewVerdict =
  | { readonly action: "allow" }
  | { readonly action: "deny"; readonly reason: "missing-estimate" }
  | {
      readonly action: "cost-preview-required";
      readonly estimatedUsd: number;
      readonly confidence: Confidence;
    };

interface CostQuestion {
  readonly estimate?: ActionCostEstimate;
  readonly userConfig: { readonly costPreviewThresholdUsd: number };
}

export function evaluateCostPreviewGate({ estimate, userConfig }: CostQuestion): CostPreviewVerdict {
  if (!estimate) return { action: "deny", reason: "missing-estimate" };
  const { expectedUsd, confidence } = estimate;
  // A cost equal to the threshold still passes, and a negative threshold counts as 0.
  const isCheap = expectedUsd <= Math.max(userConfig.costPreviewThresholdUsd, 0);
  // Actions with no estimate of their own get one of low confidence, so they need a preview even
  // at no cost.
  if (isCheap && confidence !== "low") return { action: "allow" };
  return { action: "cost-preview-required", estimatedUsd: expectedUsd, confidence };
}
