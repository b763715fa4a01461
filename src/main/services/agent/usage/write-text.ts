import type { FinishReason, LanguageModelUsage } from "ai";
import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import type { ProviderModel } from "../../local-models/language-model.ts";
import { nameLimit } from "../engine/steps/explain-stop.ts";
import { explainModelFailure } from "../errors/model-call-error.ts";
import type { ModelExpenses, PlannedModelCall } from "./model-expenses.ts";

export interface TextModel {
  readonly handle: ProviderModel;
  readonly info: ModelInfo;
}

export interface TextPayer {
  readonly expenses: Pick<ModelExpenses, "begin" | "getRunBudget">;
  /** Who pays. */
  readonly actor: PlannedModelCall["actor"];
  /** Whether the text may cost more than an answer. The limit for a day always holds. */
  readonly mayExceedAnswer?: boolean;
}

export interface WantedText {
  readonly instructions: string;
  readonly prompt: string;
  /** How long the text will probably be, with what the model thinks before. */
  readonly expectedTokens: number;
  readonly maxOutputTokens?: number;
  readonly temperature?: number;
  readonly seed?: number;
  /** How often a service is asked again that refuses for the moment. */
  readonly maxRetries?: number;
  /** Whether the log may have what a service says of a failure, which can quote what was sent. */
  readonly mayLogWords?: boolean;
  readonly signal?: AbortSignal | undefined;
}

export interface WrittenText {
  readonly text: string;
  /** Whether the model was stopped in the middle. */
  readonly isCutOff: boolean;
  readonly reasoningText: string | undefined;
  readonly usage: LanguageModelUsage;
  readonly costUsd: number;
}

const CUT_OFF: ReadonlySet<FinishReason> = new Set(["length", "content-filter", "interrupted", "error"]);

/**
 * Has a model write a single text, within the limits that its user has set. Whatever goes wrong is thrown with a message
 * that says what to do.
 */
export async function writeText(
  { handle, info }: TextModel,
  { expectedTokens, mayLogWords, signal, ...wanted }: WantedText,
  { expenses, actor, mayExceedAnswer = false }: TextPayer,
): Promise<WrittenText> {
  const { generateText } = await import("ai");
  const expectedUsage = {
    promptTokens: estimateTokens(wanted.instructions + wanted.prompt),
    completionTokens: expectedTokens,
  };
  const budget = { ...expenses.getRunBudget(info), ...(mayExceedAnswer && { maxCostUsd: null }) };
  const call = expenses.begin({ actor, model: info, expectedUsage }, { budget, run: { accumulatedCost: 0 } });
  if (call.stopReason) throw new Error(`Nothing was sent, since ${nameLimit(call.stopReason, budget)}.`);
  const { text, reasoningText, finishReason, usage } = await generateText({
    maxRetries: 0,
    ...wanted,
    model: handle,
    ...(signal && { abortSignal: signal }),
  }).catch(async (error: unknown) => {
    const isStopped = signal?.aborted ?? false;
    // Only what was refused costs nothing.
    await call.settle(isStopped ? expectedUsage : undefined);
    const model = { providerId: info.provider, modelId: info.id };
    throw isStopped ? error : explainModelFailure(error, model, { mayLogWords });
  });
  const costUsd = await call.settle({
    promptTokens: usage.inputTokens ?? 0,
    completionTokens: usage.outputTokens ?? 0,
    cachedTokens: usage.inputTokenDetails.cacheReadTokens ?? 0,
  });
  return { text, isCutOff: CUT_OFF.has(finishReason), reasoningText, usage, costUsd };
}
