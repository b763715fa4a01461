import type { UserModelMessage } from "ai";
import type { ResolvedAgent } from "../../agents/resolved-agent.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import { computeContextBudget } from "../../memory/history/budget/compute-context-budget.ts";
import type { ContextBudget, ContextBudgetInput } from "../../memory/history/budget/context-budget.ts";
import { estimateTokens } from "../../memory/history/estimate-tokens.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import { estimateCallPrompt } from "../steps/tool-search/estimate-call-prompt.ts";
import type { RunNeeds } from "./gather-run-needs.ts";

export interface RunRoom extends ContextBudget {
  /** The tools that the model sees first. */
  readonly toolNames: readonly string[];
  readonly toolCatalogTokenEstimate: number;
}

const LARGEST_SHARE_OF_TOOLS = 1 / 3;

/** How much of what its model can read a run has for what, after the rules, the tools and the question. */
export function shareRoom(
  agent: ResolvedAgent,
  { model, prompt, tools }: Pick<RunNeeds, "model" | "prompt" | "tools">,
  question: readonly UserModelMessage[],
): RunRoom {
  const { isSearchable, ...seen } = measureTools(tools);
  const { inputBudget } = budgetOf(agent, model, {}).allocation;
  // Tools that can be searched for leave room for what was said before.
  const most = isSearchable ? Math.floor(inputBudget * LARGEST_SHARE_OF_TOOLS) : Number.POSITIVE_INFINITY;
  const budget = budgetOf(agent, model, {
    systemPromptTokens: estimateTokens(prompt.baseSystemPrompt),
    currentUserMessageTokens: question.reduce((sum, message) => sum + estimateMessageTokens(message), 0),
    toolCatalogTokens: Math.min(seen.toolCatalogTokenEstimate, most),
  });
  return { ...budget, ...seen };
}

function measureTools(tools: RunTools) {
  const plan = tools.compilePlan();
  const { visibleToolCatalogTokenEstimate } = estimateCallPrompt({ system: "", messages: [] }, plan);
  return {
    toolNames: plan.visibleToolNames,
    toolCatalogTokenEstimate: visibleToolCatalogTokenEstimate,
    isSearchable: plan.strategy !== "all-eager",
  };
}

function budgetOf(
  { config }: ResolvedAgent,
  { model, modelInfo, modelInfoSource: metadataSource, providerId }: ResolvedRunModel,
  runNeeds: ContextBudgetInput["runNeeds"],
): ContextBudget {
  return computeContextBudget({
    ...{ modelId: model.modelId, providerId, metadataSource, model: modelInfo ?? null, runNeeds },
    ...{ agentContextWindow: config.contextWindow, memoryConfig: config.memoryConfig },
  });
}
