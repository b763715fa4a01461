import { estimateTokens } from "../../../libs/estimate-tokens.ts";
import { nameLimit } from "../../agent/engine/steps/explain-stop.ts";
import { explainModelFailure, PROVIDER_LABELS } from "../../agent/errors/model-call-error.ts";
import type { ProviderManager } from "../../agent/providers/provider-manager.ts";
import { requireNamedModel } from "../../agent/runs/prepare-run-model.ts";
import { resolveModelContextInfo, splitQualifiedModelId } from "../../agent/runs/resolve-run-model.ts";
import type { AdmittedModelCall, ModelExpenses, PlannedModelCall } from "../../agent/usage/model-expenses.ts";
import type { Judge, JudgeCall, JudgeName } from "./create-agent-eval-judge-action.ts";

export interface JudgeModelParts {
  readonly getProviderManager: () => Promise<ProviderManager | undefined>;
  readonly expenses: Pick<ModelExpenses, "begin" | "getRunBudget">;
  /** Who pays. */
  readonly actor: PlannedModelCall["actor"];
}

/** Four short rationales, and what the model thinks before it writes them. */
const EXPECTED_VERDICT_TOKENS = 2000;

/** Has one of the user's models grade a run. What that costs counts like everything that agents do. */
export class JudgeModelCaller implements Judge {
  readonly #parts: JudgeModelParts;

  constructor(parts: JudgeModelParts) {
    this.#parts = parts;
  }

  async call({
    model: id,
    systemPrompt,
    userPrompt,
    temperature,
    seed,
    abortSignal,
  }: JudgeCall): Promise<string> {
    const { handle, info } = await this.#findModel(id);
    const promptTokens = estimateTokens(`${systemPrompt}\n\n${userPrompt}`);
    const expectedUsage = { promptTokens, completionTokens: EXPECTED_VERDICT_TOKENS };
    const { generateText } = await import("ai");
    const expense = this.#begin(info, expectedUsage);
    const { text, usage } = await generateText({
      model: handle,
      instructions: systemPrompt,
      prompt: userPrompt,
      temperature,
      seed,
      maxRetries: 0,
      ...(abortSignal && { abortSignal }),
    }).catch(async (error) => {
      await expense.settle(abortSignal?.aborted ? expectedUsage : undefined);
      throw explainModelFailure(error, { providerId: info.provider, modelId: info.id });
    });
    await expense.settle({
      promptTokens: usage.inputTokens ?? 0,
      completionTokens: usage.outputTokens ?? 0,
      cachedTokens: usage.inputTokenDetails.cacheReadTokens ?? 0,
    });
    return text;
  }

  /** Also of one that isn't set up: only then would its call fail. */
  async describeModel(id: string): Promise<JudgeName> {
    const info = await this.#findModel(id).then(
      (model) => model.info,
      () => undefined,
    );
    if (!info) return { name: id, isLocal: false };
    const { displayName: name, local: isLocal, provider } = info;
    return { name, isLocal, ...(!isLocal && { maker: PROVIDER_LABELS[provider] }) };
  }

  async #findModel(id: string) {
    const providers = await this.#parts.getProviderManager();
    if (!providers) throw new Error("ProviderManager unavailable — cannot call judge LLM");
    await requireNamedModel(providers, { modelId: id });
    const { modelId, providerId } = splitQualifiedModelId(id, providers);
    const handle = providers.getProvider(modelId, providerId === null ? {} : { providerId });
    const { modelInfo } = resolveModelContextInfo(providers, handle.modelId, providerId);
    if (!modelInfo) throw new Error(`Model ${id} is not configured`);
    return { handle, info: modelInfo };
  }

  #begin(
    model: PlannedModelCall["model"],
    expectedUsage: PlannedModelCall["expectedUsage"],
  ): AdmittedModelCall {
    const { actor, expenses } = this.#parts;
    const budget = expenses.getRunBudget(model);
    const expense = expenses.begin({ actor, model, expectedUsage }, { budget, run: { accumulatedCost: 0 } });
    if (expense.stopReason)
      throw new Error(`Nothing was checked, since ${nameLimit(expense.stopReason, budget)}.`);
    return expense;
  }
}
