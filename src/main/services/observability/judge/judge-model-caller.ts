import { PROVIDER_LABELS } from "../../agent/errors/model-call-error.ts";
import type { ProviderManager } from "../../agent/providers/provider-manager.ts";
import { findTextModel, openTextModel } from "../../agent/runs/open-text-model.ts";
import { type TextPayer, writeText } from "../../agent/usage/write-text.ts";
import type { Judge, JudgeCall, JudgeName } from "./create-agent-eval-judge-action.ts";

export interface JudgeModelParts extends TextPayer {
  readonly getProviderManager: () => Promise<ProviderManager | undefined>;
}

/** Four short rationales, and what the model thinks before it writes them. */
const EXPECTED_VERDICT_TOKENS = 2000;

/** Has one of the user's models grade a run. What that costs counts like everything that agents do. */
export class JudgeModelCaller implements Judge {
  readonly #parts: JudgeModelParts;

  constructor(parts: JudgeModelParts) {
    this.#parts = parts;
  }

  async call({ model, systemPrompt, userPrompt, abortSignal, ...settings }: JudgeCall): Promise<string> {
    const { text } = await writeText(
      await openTextModel(await this.#getProviders(), { modelId: model }, abortSignal),
      {
        instructions: systemPrompt,
        prompt: userPrompt,
        expectedTokens: EXPECTED_VERDICT_TOKENS,
        signal: abortSignal,
        ...settings,
      },
      this.#parts,
    );
    return text;
  }

  /** Also of one that isn't set up: only then would its call fail. */
  async describeModel(id: string): Promise<JudgeName> {
    const model = await findTextModel(await this.#getProviders(), { modelId: id }).catch(() => undefined);
    if (!model) return { name: id, isLocal: false };
    const { displayName: name, local: isLocal, provider } = model.info;
    return { name, isLocal, ...(!isLocal && { maker: PROVIDER_LABELS[provider] }) };
  }

  async #getProviders(): Promise<ProviderManager> {
    const providers = await this.#parts.getProviderManager();
    if (!providers) throw new Error("ProviderManager unavailable — cannot call judge LLM");
    return providers;
  }
}
