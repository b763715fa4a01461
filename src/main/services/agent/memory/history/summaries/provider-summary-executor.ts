import type { ModelInfo } from "../../../../../../../shared/models/model-info.ts";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { type TextModel, type TextPayer, writeText } from "../../../usage/write-text.ts";
import type { GeneratedSummary, SummaryCallOptions, SummaryModelExecutor } from "./summary-model-executor.ts";

export interface ProviderSummaryParts extends TextPayer {
  /** Gives the model of an id. */
  readonly findModel: (modelId: string) => TextModel;
}

// Many models think before they write, which counts as output.
const THINKING_TOKENS = 8000;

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
    const model = this.#parts.findModel(modelId);
    const written = await writeText(
      model,
      {
        instructions: systemPrompt,
        prompt: userPrompt,
        expectedTokens: maxTokens,
        ...(maxTokens > 0 && { maxOutputTokens: limitOutput(model.info, maxTokens) }),
        signal,
      },
      { ...this.#parts, mayExceedAnswer: true },
    );
    const { text, reasoningText, usage, costUsd } = written;
    if (written.isCutOff) throw new Error("The summary broke off before its end");
    const { inputTokens = 0, outputTokens = 0, totalTokens = inputTokens + outputTokens } = usage;
    const { reasoningTokens = 0 } = usage.outputTokenDetails;
    // Local servers don't tell thoughts from words.
    const isCountedTogether = reasoningText && reasoningTokens === 0;
    const completionTokens = isCountedTogether ? estimateTokens(text) : outputTokens - reasoningTokens;
    return { text, usage: { promptTokens: inputTokens, completionTokens, totalTokens }, costUsd };
  }
}

// What there is to read takes up to half of the window, and some servers refuse a request that could exceed it.
function limitOutput({ maxOutput, contextWindow }: ModelInfo, summaryTokens: number): number {
  return Math.min(summaryTokens + THINKING_TOKENS, maxOutput, Math.floor(contextWindow / 2));
}
