import { PROVIDER_LABELS } from "../../agent/errors/model-call-error.ts";
import type { ProviderManager } from "../../agent/providers/provider-manager.ts";
import { requireNamedModel } from "../../agent/runs/prepare-run-model.ts";
import { resolveModelContextInfo, splitQualifiedModelId } from "../../agent/runs/resolve-run-model.ts";
import { type TextModel, type TextPayer, writeText } from "../../agent/usage/write-text.ts";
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
      await this.#openModel(model, abortSignal),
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
    const info = await this.#findModel(id).then(
      (model) => model.info,
      () => undefined,
    );
    if (!info) return { name: id, isLocal: false };
    const { displayName: name, local: isLocal, provider } = info;
    return { name, isLocal, ...(!isLocal && { maker: PROVIDER_LABELS[provider] }) };
  }

  async #openModel(id: string, signal: AbortSignal | undefined): Promise<TextModel> {
    const { handle, info } = await this.#findModel(id);
    const providers = await this.#parts.getProviderManager();
    return { handle, info: (await providers?.measureModel(info, signal)) ?? info };
  }

  async #findModel(id: string): Promise<TextModel> {
    const providers = await this.#parts.getProviderManager();
    if (!providers) throw new Error("ProviderManager unavailable — cannot call judge LLM");
    await requireNamedModel(providers, { modelId: id });
    const { modelId, providerId } = splitQualifiedModelId(id, providers);
    const handle = providers.getProvider(modelId, providerId === null ? {} : { providerId });
    const { modelInfo } = resolveModelContextInfo(providers, handle.modelId, providerId);
    if (!modelInfo) throw new Error(`Model ${id} is not configured`);
    return { handle, info: modelInfo };
  }
}
