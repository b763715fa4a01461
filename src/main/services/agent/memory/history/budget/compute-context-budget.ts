import { allocateFixedInputBudgets } from "./allocate-fixed-input-budgets.ts";
import { computeOutputReserve } from "./compute-output-reserve.ts";
import type {
  BudgetAllocation,
  BudgetProvenance,
  ClampReason,
  ContextBudget,
  ContextBudgetInput,
} from "./context-budget.ts";
import { toTokenCount, toTokenLimit } from "./to-token-count.ts";

const FALLBACK_CONTEXT_WINDOW_TOKENS = 8192;
const FALLBACK_MAX_OUTPUT_TOKENS = 4096;

const TOOL_RESULT_RATIO = 0.25;
const HISTORY_RATIO = 0.8;
const RETRIEVAL_RATIO = 0.15;
// Every turn sends the history again: beyond this, it costs more than a summary loses.
const HISTORY_CAP_TOKENS = 128_000;

/** Shares out what a model can read in one request. Whatever is unknown has a careful default, and the result says so. */
export function computeContextBudget(input: ContextBudgetInput): ContextBudget {
  const clampReasons = new Set<ClampReason>();
  const modelContextWindow = toTokenLimit(input.model?.contextWindow);
  const modelMaxOutput = toTokenLimit(input.model?.maxOutput);
  if (modelContextWindow === undefined) clampReasons.add("fallback-context-window");
  if (modelMaxOutput === undefined) clampReasons.add("fallback-max-output");

  const totalBudget = narrowToAgent(
    modelContextWindow ?? FALLBACK_CONTEXT_WINDOW_TOKENS,
    input.agentContextWindow,
    clampReasons,
  );
  const outputReserve = computeOutputReserve({
    effectiveContextWindow: totalBudget,
    modelMaxOutput: modelMaxOutput ?? FALLBACK_MAX_OUTPUT_TOKENS,
    requestedMaxOutputTokens: toTokenLimit(input.runNeeds?.requestedMaxOutputTokens),
    clampReasons,
  });
  const inputBudget = totalBudget - outputReserve;
  const sections = allocateInput(inputBudget, input, clampReasons);
  const allocation = { totalBudget, inputBudget, outputReserve, ...sections };
  return {
    allocation,
    memoryBudget: {
      totalBudget,
      systemPromptBudget: allocation.systemPromptBudget,
      historyBudget: allocation.historyBudget,
      retrievalBudget: allocation.retrievalBudget,
      derivedBudget: allocation.derivedBudget,
      toolResultBudget: allocation.toolResultBudget,
    },
    provenance: {
      ...describeModel(input, modelContextWindow ?? null, modelMaxOutput ?? null),
      effectiveContextWindow: totalBudget,
      inputBudget,
      outputReserve,
      clampReasons: [...clampReasons],
    },
  };
}

function narrowToAgent(
  contextWindow: number,
  agentContextWindow: number | null | undefined,
  clampReasons: Set<ClampReason>,
): number {
  const agentLimit = toTokenLimit(agentContextWindow);
  if (agentLimit === undefined || agentLimit >= contextWindow) return contextWindow;
  clampReasons.add("agent-context-window");
  return agentLimit;
}

function allocateInput(
  inputBudget: number,
  { runNeeds, memoryConfig }: ContextBudgetInput,
  clampReasons: Set<ClampReason>,
): Omit<BudgetAllocation, "totalBudget" | "inputBudget" | "outputReserve"> {
  const { inputReservePressure, ...fixed } = allocateFixedInputBudgets(inputBudget, runNeeds);
  const afterFixed = inputBudget - sum(fixed);
  const toolResultBudget = fixed.toolCatalogBudget > 0 ? Math.floor(afterFixed * TOOL_RESULT_RATIO) : 0;
  const sources = shareSources(afterFixed - toolResultBudget, memoryConfig?.tokenLimit, clampReasons);
  if (inputReservePressure) clampReasons.add("input-reserve-pressure");
  const sections = { ...fixed, toolResultBudget, ...sources };
  return { ...sections, unallocatedBudget: inputBudget - sum(sections) };
}

function shareSources(
  available: number,
  tokenLimit: number | undefined,
  clampReasons: Set<ClampReason>,
): Pick<BudgetAllocation, "historyBudget" | "retrievalBudget" | "derivedBudget"> {
  const limit = toTokenCount(tokenLimit) ?? available;
  if (limit < available) clampReasons.add("memory-token-limit");
  const budget = Math.min(available, limit);
  const historyShare = Math.floor(budget * HISTORY_RATIO);
  const retrievalBudget = Math.floor(budget * RETRIEVAL_RATIO);
  if (historyShare > HISTORY_CAP_TOKENS) clampReasons.add("history-cap");
  return {
    historyBudget: Math.min(historyShare, HISTORY_CAP_TOKENS),
    retrievalBudget,
    derivedBudget: budget - historyShare - retrievalBudget,
  };
}

function describeModel(
  { model, modelId, providerId, metadataSource = "provider-metadata" }: ContextBudgetInput,
  contextWindow: number | null,
  maxOutput: number | null,
): Pick<BudgetProvenance, "source" | "model" | "modelContextWindow" | "modelMaxOutput"> {
  return {
    source: contextWindow === null ? "fallback" : metadataSource,
    model: {
      id: model?.id ?? modelId,
      providerId: providerId ?? model?.provider ?? null,
      contextWindow,
      maxOutput,
    },
    modelContextWindow: contextWindow,
    modelMaxOutput: maxOutput,
  };
}

function sum(budgets: Readonly<Record<string, number>>): number {
  return Object.values(budgets).reduce((total, tokens) => total + tokens, 0);
}
