import type { Confidence, SideEffectClass } from "../../../../shared/actions/action-capabilities.ts";
import { MODEL_INFO } from "../../../../shared/models/model-table.ts";
import { estimateModelCost, type PricedModel } from "../agent/budgets/cost-calculator.ts";
import type { ActionDefinition, ActionEstimatedCost } from "./action-definition.ts";

export interface ActionCostEstimate {
  readonly expectedUsd: number;
  readonly confidence: Confidence;
  readonly breakdown: {
    readonly inputTokens: number;
    readonly outputTokens: number;
    /** Calling a tool costs nothing by itself. */
    readonly toolOverheadUsd: 0;
  };
}

export interface ActionCostOptions {
  /** Which model will do the work, where that is known already. */
  readonly model?: PricedModel;
  /** Where the caller knows better than the action how long its input is. */
  readonly overrideInputTokens?: number;
}

/** For actions that tell nothing of their own cost. */
const DEFAULT_ESTIMATES: Readonly<Record<SideEffectClass, ActionEstimatedCost>> = {
  read: { expectedInputTokens: 500, expectedOutputTokens: 200, confidence: "low" },
  write: { expectedInputTokens: 1000, expectedOutputTokens: 500, confidence: "low" },
  destructive: { expectedInputTokens: 1000, expectedOutputTokens: 500, confidence: "low" },
};

const DEAREST_MODEL = [...MODEL_INFO.values()].reduce((dearest, model) =>
  model.inputCost + model.outputCost > dearest.inputCost + dearest.outputCost ? model : dearest,
);

export function estimateCostForAction(
  { sideEffectClass = "read", estimatedCost }: Pick<ActionDefinition, "sideEffectClass" | "estimatedCost">,
  { model = DEAREST_MODEL, overrideInputTokens }: ActionCostOptions = {},
): ActionCostEstimate {
  const estimate = estimatedCost ?? DEFAULT_ESTIMATES[sideEffectClass];
  const inputTokens = overrideInputTokens ?? estimate.expectedInputTokens;
  const outputTokens = estimate.expectedOutputTokens;
  return {
    expectedUsd: estimateModelCost(model, { promptTokens: inputTokens, completionTokens: outputTokens }),
    confidence: estimate.confidence,
    breakdown: { inputTokens, outputTokens, toolOverheadUsd: 0 },
  };
}
