import type { ModelInfo } from "../../../../../../shared/models/model-info.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import type { ProviderModel } from "../../../local-models/language-model.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import { nameLimit } from "../../engine/steps/explain-stop.ts";
import { NoProviderAvailableError } from "../../errors/credential-errors.ts";
import { explainModelFailure } from "../../errors/model-call-error.ts";
import type { ProviderManager } from "../../providers/provider-manager.ts";
import { requireNamedModel } from "../../runs/prepare-run-model.ts";
import type { ModelExpenses } from "../../usage/model-expenses.ts";
import type { ModelChoice, RunContext } from "./knowledge-step.ts";

export interface WorkflowModelParts {
  readonly providers: ProviderManager;
  readonly expenses: Pick<ModelExpenses, "begin" | "getRunBudget">;
}

export interface WorkflowModel {
  readonly handle: ProviderModel;
  readonly info: ModelInfo;
}

export interface WorkflowPrompt {
  readonly instructions: string;
  readonly prompt: string;
  readonly temperature: number;
}

const EXPECTED_ANSWER_TOKENS = 1000;

/** The models that write a workflow's queries and answers. What they cost counts like everything that agents do. */
export class WorkflowModels {
  readonly #parts: WorkflowModelParts;

  constructor(parts: WorkflowModelParts) {
    this.#parts = parts;
  }

  /** Fails without a choice, too: what a workflow reads goes to nobody whom the user doesn't know of. */
  async resolveWorkflowModel(choice: ModelChoice | undefined): Promise<WorkflowModel> {
    if (!choice) throw new NoProviderAvailableError("No model was chosen for this.");
    const { modelId, provider: providerId } = choice;
    const { providers } = this.#parts;
    await requireNamedModel(providers, { modelId, providerId });
    const handle = providers.getProvider(modelId, { providerId });
    const info = providers.getModelInfo(modelId, providerId);
    if (!info) throw new Error(`Model ${modelId} is not configured`);
    return { handle, info };
  }

  async write(
    { handle, info }: WorkflowModel,
    { instructions, prompt, temperature }: WorkflowPrompt,
    { agentId, abortSignal }: RunContext,
  ): Promise<string> {
    const { generateText } = await import("ai");
    const expectedUsage = {
      promptTokens: estimateTokens(instructions + prompt),
      completionTokens: EXPECTED_ANSWER_TOKENS,
    };
    const { expenses } = this.#parts;
    const budget = expenses.getRunBudget(info);
    const call = expenses.begin(
      { actor: { type: "agent", id: agentId || DEFAULT_AGENT_ID }, model: info, expectedUsage },
      { budget, run: { accumulatedCost: 0 } },
    );
    if (call.stopReason) throw new Error(`There is no answer, since ${nameLimit(call.stopReason, budget)}.`);
    const { text, usage } = await generateText({
      model: handle,
      instructions,
      prompt,
      temperature,
      maxRetries: 0,
      ...(abortSignal && { abortSignal }),
    }).catch(async (error) => {
      await call.settle(abortSignal?.aborted ? expectedUsage : undefined);
      throw explainModelFailure(error, { providerId: info.provider, modelId: info.id });
    });
    await call.settle({
      promptTokens: usage.inputTokens ?? 0,
      completionTokens: usage.outputTokens ?? 0,
      cachedTokens: usage.inputTokenDetails.cacheReadTokens ?? 0,
    });
    return text;
  }
}
