/*
 * Publishes two events for a step, one on the size of its prompt and the budget left, one on how
 * its tools were chosen. Without telemetry neither is sent.
 */
import { digestOf } from "../../memory/digest.ts";
import type { PlannedCall } from "./plan-model-call.ts";
import type { RunConfig } from "./run-config.ts";
import type { RunState } from "./run-result.ts";
import { describeToolPlan } from "./tool-search/describe-tool-plan.ts";
import type { ModelCallArguments } from "./turn-interceptor.ts";

/** Tells what the model is about to be given, and what is left for it to use up. */
export function publishStepStart(
  { telemetry, budgetConfig }: Pick<RunConfig, "telemetry" | "budgetConfig">,
  { currentStep: stepNumber, accumulatedCost, accumulatedUsage }: RunState,
  { toolPlan, estimate }: PlannedCall,
  call: ModelCallArguments,
): void {
  const { maxSteps, maxTotalTokens, maxCostUsd } = budgetConfig;
  // A token or cost limit of 0 or undefined is passed on as it stands, since && ends there.
  // Nothing is clamped: with a limit of 1000 tokens and 1200 used, -200 is left.
  telemetry?.publishStepStarted({
    stepNumber,
    messagesCount: call.messages.length,
    toolsAvailable: Object.keys(call.tools).toSorted(),
    visibleToolCatalogTokenEstimate: estimate.visibleToolCatalogTokenEstimate,
    systemPromptHash: digestOf(call.system),
    remainingBudget: {
      steps: maxSteps - stepNumber,
      totalTokens: maxTotalTokens && maxTotalTokens - accumulatedUsage.totalTokens,
      costUsd: maxCostUsd && maxCostUsd - accumulatedCost,
    },
  });
  telemetry?.publishToolSearchDecision(describeToolPlan(toolPlan, stepNumber));
}
