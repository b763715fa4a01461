import type { ModelMessage, UserModelMessage } from "ai";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import { computeContextBudget } from "../../memory/history/budget/compute-context-budget.ts";
import type { ContextBudget, ContextBudgetInput } from "../../memory/history/budget/context-budget.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import { compileToolPlan } from "../steps/compile-tool-plan.ts";
import { type PlannedCall, planModelCall } from "../steps/plan-model-call.ts";
import type { RunConfig } from "../steps/run-config.ts";
import { estimateCallPrompt } from "../steps/tool-search/estimate-call-prompt.ts";
import type { RunNeeds } from "./gather-run-needs.ts";

const LARGEST_SHARE_OF_TOOLS = 1 / 3;

/** How much of what its model can read a run has for what, after the rules, the tools and the question. */
export function shareRoom(
  agent: ResolvedAgent,
  { model, prompt, tools }: Pick<RunNeeds, "model" | "prompt" | "tools">,
  question: readonly UserModelMessage[],
): ContextBudget {
  const { inputBudget } = budgetOf(agent, model, {}).allocation;
  return budgetOf(agent, model, {
    systemPromptTokens: estimateTokens(prompt.baseSystemPrompt),
    currentUserMessageTokens: question.reduce((sum, message) => sum + estimateMessageTokens(message), 0),
    toolCatalogTokens: measureTools({ tools, modelInfo: model.modelInfo }, inputBudget),
  });
}

export interface FirstCall {
  /** Of a run whose model sees no more tools than in its first call. */
  readonly tools: RunTools;
  readonly call: PlannedCall;
}

/** What the model reads first leaves room for what its tools will find. */
export function planFirstCall(
  config: RunConfig,
  { allocation }: ContextBudget,
  messages: readonly ModelMessage[],
): FirstCall {
  const inputBudget = config.inputBudget - allocation.toolResultBudget;
  const tools = config.tools.beginningWith(planModelCall({ ...config, inputBudget }, messages).toolPlan);
  return { tools, call: planModelCall({ ...config, tools }, messages) };
}

function measureTools(run: Pick<RunConfig, "tools" | "modelInfo">, inputBudget: number): number | undefined {
  const plan = compileToolPlan(run);
  if (plan.visibleToolNames.length === 0) return undefined;
  const { visibleToolCatalogTokenEstimate: tokens } = estimateCallPrompt({ system: "", messages: [] }, plan);
  // Tools that can be searched for leave room for what was said before.
  const canSearch = compileToolPlan(run, { eagerToolCount: 0 }).strategy !== "all-eager";
  return canSearch ? Math.min(tokens, Math.floor(inputBudget * LARGEST_SHARE_OF_TOOLS)) : tokens;
}

export function budgetOf(
  { config }: ResolvedAgent,
  { model, modelInfo, modelInfoSource: metadataSource, providerId }: ResolvedRunModel,
  runNeeds: ContextBudgetInput["runNeeds"],
): ContextBudget {
  return computeContextBudget({
    modelId: model.modelId,
    providerId,
    metadataSource,
    model: modelInfo ?? null,
    runNeeds,
    agentContextWindow: config.contextWindow,
    memoryConfig: config.memoryConfig,
  });
}
