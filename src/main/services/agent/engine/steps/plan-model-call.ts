import type { ModelMessage } from "ai";
import { trimToolResultsToBudget } from "../../memory/context/tool-results/trim-tool-results.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { ProviderToolCallPlan } from "../../tools/search/provider-tool-call-plan.ts";
import { buildAppStatePromptBlock } from "./build-app-state-prompt-block.ts";
import type { RunConfig } from "./run-config.ts";
import { buildToolDiscoveryPromptBlock } from "./tool-search/build-tool-discovery-prompt-block.ts";
import { type CallPromptEstimate, estimateCallPrompt } from "./tool-search/estimate-call-prompt.ts";
import { fitToolPlanToInputBudget } from "./tool-search/fit-tool-plan-to-input-budget.ts";

export interface PlannedCall {
  readonly toolPlan: ProviderToolCallPlan;
  readonly system: string;
  readonly messages: readonly ModelMessage[];
  readonly estimate: CallPromptEstimate;
}

type PlanningConfig = Pick<
  RunConfig,
  "baseSystemPrompt" | "readAppState" | "tools" | "modelInfo" | "inputBudget"
>;

/** What the model is to read next. Where that is too much, first tools make room, then the oldest of their results. */
export function planModelCall(config: PlanningConfig, messages: readonly ModelMessage[]): PlannedCall {
  const { baseSystemPrompt, inputBudget } = config;
  const appState = buildAppStatePromptBlock({ appState: config.readAppState?.() });
  const baseSystemForCall = (plan: ProviderToolCallPlan) =>
    [baseSystemPrompt, appState, buildToolDiscoveryPromptBlock(plan)].filter(Boolean).join("\n");
  const compileToolPlan: RunTools["compilePlan"] = (overrides) => compilePlanFor(config, overrides);
  const initialToolPlan = compileToolPlan();
  const system = baseSystemForCall(initialToolPlan);
  const estimate = estimateCallPrompt({ system, messages }, initialToolPlan);
  const excess = estimate.contextPromptTokenEstimate - inputBudget;
  if (excess <= 0) return { toolPlan: initialToolPlan, system, messages, estimate };

  const fitting = { initialToolPlan, compileToolPlan, baseSystemForCall, messages, inputBudget };
  const fitted = fitToolPlanToInputBudget(fitting);
  if (fitted) {
    const { toolPlan, ...fittedEstimate } = fitted;
    return { toolPlan, system: baseSystemForCall(toolPlan), messages, estimate: fittedEstimate };
  }
  const { tokenEstimate } = trimToolResultsToBudget(messages, 0);
  const trimmed = trimToolResultsToBudget(messages, Math.max(tokenEstimate - excess, 1)).messages;
  return {
    ...{ toolPlan: initialToolPlan, system, messages: trimmed },
    estimate: estimateCallPrompt({ system, messages: trimmed }, initialToolPlan),
  };
}

/** Some local models know no tools, and their servers refuse a request that has any. */
function compilePlanFor(
  { tools, modelInfo }: PlanningConfig,
  overrides: Parameters<RunTools["compilePlan"]>[0],
): ProviderToolCallPlan {
  const plan = tools.compilePlan(overrides);
  if (modelInfo?.capabilities.includes("tools") ?? true) return plan;
  return { ...plan, modelTools: {}, metaToolNames: [], visibleToolNames: [] };
}
