import type { ModelMessage } from "ai";
import { shortenToolResults } from "../../memory/context/tool-results/shorten-tool-results.ts";
import { trimToolResultsToBudget } from "../../memory/context/tool-results/trim-tool-results.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import type { ProviderToolCallPlan } from "../../tools/search/provider-tool-call-plan.ts";
import { buildAppStatePromptBlock } from "./build-app-state-prompt-block.ts";
import type { RunConfig } from "./run-config.ts";
import { buildToolDiscoveryPromptBlock } from "./tool-search/build-tool-discovery-prompt-block.ts";
import {
  type CallPrompt,
  type CallPromptEstimate,
  estimateCallPrompt,
} from "./tool-search/estimate-call-prompt.ts";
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
  const isFixed = initialToolPlan.strategy === "all-eager" || initialToolPlan.summary.eagerCount === 0;
  const toolPlan = isFixed ? initialToolPlan : compileToolPlan({ eagerToolCount: 0 });
  const prompt = { system: baseSystemForCall(toolPlan), messages };
  return { toolPlan, ...makeRoom(prompt, toolPlan, inputBudget) };
}

/** Whatever the model has just asked for, it gets to read, at least in part. */
function makeRoom(
  { system, messages }: CallPrompt,
  toolPlan: ProviderToolCallPlan,
  inputBudget: number,
): Omit<PlannedCall, "toolPlan"> {
  const excessOf = (said: readonly ModelMessage[]) =>
    estimateCallPrompt({ system, messages: said }, toolPlan).contextPromptTokenEstimate - inputBudget;
  const latestAt = messages.findLastIndex(({ role }) => role !== "tool") + 1;
  const latest = messages.slice(latestAt);
  let older: readonly ModelMessage[] = messages.slice(0, latestAt);
  const excess = excessOf(messages);
  if (excess > 0) {
    const { tokenEstimate } = trimToolResultsToBudget(older, 0);
    older = trimToolResultsToBudget(older, Math.max(tokenEstimate - excess, 1)).messages;
  }
  const rest = excessOf([...older, ...latest]);
  const said = [...older, ...(rest > 0 ? shortenToolResults(latest, rest) : latest)];
  return { system, messages: said, estimate: estimateCallPrompt({ system, messages: said }, toolPlan) };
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
