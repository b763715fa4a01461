import type { FinishReason } from "ai";
import type { ModelInfo } from "../../../../../../../shared/models/model-info.ts";
import type { PricedTokens } from "../../../../../../../shared/models/price-request.ts";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import type { ProviderModel } from "../../../../local-models/language-model.ts";
import { nameLimit } from "../../../engine/steps/explain-stop.ts";
import { explainModelFailure } from "../../../errors/model-call-error.ts";
import type { AdmittedModelCall, ModelExpenses, PlannedModelCall } from "../../../usage/model-expenses.ts";
import type { GeneratedSummary, SummaryCallOptions, SummaryModelExecutor } from "./summary-model-executor.ts";

export interface SummaryModel {
  readonly handle: ProviderModel;
  readonly info: ModelInfo;
}

export interface ProviderSummaryParts {
  /** Gives the model of an id. */
  readonly findModel: (modelId: string) => SummaryModel;
  readonly expenses: Pick<ModelExpenses, "begin" | "getRunBudget">;
  /** Who pays. */
  readonly actor: PlannedModelCall["actor"];
}

// Many models think before they write, which counts as output.
const THINKING_TOKENS = 8000;
const CUT_OFF: ReadonlySet<FinishReason> = new Set(["length", "content-filter", "interrupted", "error"]);

/** Has summaries written by the user's models. What they cost counts like everything that agents do. */
export class ProviderSummaryExecutor implements SummaryModelExecutor {
  readonly #parts: ProviderSummaryParts;

  constructor(parts: ProviderSummaryParts) {
    this.#parts = parts;
  }

  async generate(
    modelId: string,
    systemPrompt: string,
    userPrompt: string,
    { maxTokens = 0, signal }: SummaryCallOptions,
  ): Promise<GeneratedSummary> {
    const { handle, info } = this.#parts.findModel(modelId);
    const promptTokens = estimateTokens(`${systemPrompt}\n\n${userPrompt}`);
    const expectedUsage = { promptTokens, completionTokens: maxTokens };
    const { generateText } = await import("ai");
    const call = this.#begin(info, expectedUsage);
    const { text, reasoningText, usage, finishReason } = await generateText({
      model: handle,
      instructions: systemPrompt,
      prompt: userPrompt,
      maxRetries: 0,
      ...(maxTokens > 0 && { maxOutputTokens: limitOutput(info, maxTokens) }),
      ...(signal && { abortSignal: signal }),
    }).catch(async (error) => {
      await call.settle(signal?.aborted ? expectedUsage : undefined);
      throw explainModelFailure(error, { providerId: info.provider, modelId: info.id });
    });
    const { inputTokens = 0, outputTokens = 0, totalTokens = inputTokens + outputTokens } = usage;
    const { reasoningTokens = 0 } = usage.outputTokenDetails;
    // Local servers don't tell thoughts from words.
    const isCountedTogether = reasoningText && reasoningTokens === 0;
    const completionTokens = isCountedTogether ? estimateTokens(text) : outputTokens - reasoningTokens;
    const costUsd = await call.settle({
      promptTokens: inputTokens,
      completionTokens: outputTokens,
      cachedTokens: usage.inputTokenDetails.cacheReadTokens ?? 0,
    });
    if (CUT_OFF.has(finishReason)) throw new Error("The summary broke off before its end");
    return { text, usage: { promptTokens: inputTokens, completionTokens, totalTokens }, costUsd };
  }

  #begin(model: ModelInfo, expectedUsage: PricedTokens): AdmittedModelCall {
    const { actor, expenses } = this.#parts;
    const budget = { ...expenses.getRunBudget(model), maxCostUsd: null };
    const call = expenses.begin({ actor, model, expectedUsage }, { budget, run: { accumulatedCost: 0 } });
    if (call.stopReason) {
      throw new Error(`No summary was written, since ${nameLimit(call.stopReason, budget)}.`);
    }
    return call;
  }
}

// What there is to read takes up to half of the window, and some servers refuse a request that could exceed it.
function limitOutput({ maxOutput, contextWindow }: ModelInfo, summaryTokens: number): number {
  return Math.min(summaryTokens + THINKING_TOKENS, maxOutput, Math.floor(contextWindow / 2));
}
