import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import { NoProviderAvailableError } from "../../errors/credential-errors.ts";
import type { ProviderManager } from "../../providers/provider-manager.ts";
import { openTextModel } from "../../runs/open-text-model.ts";
import { type TextModel, type TextPayer, writeText } from "../../usage/write-text.ts";
import type { RunContext } from "./knowledge-step.ts";

export interface WorkflowModelParts extends Pick<TextPayer, "expenses"> {
  readonly providers: ProviderManager;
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
  async resolveWorkflowModel({ scopeParams, abortSignal }: RunContext): Promise<TextModel> {
    const choice = scopeParams.modelConfig;
    if (!choice) throw new NoProviderAvailableError("No model was chosen for this.");
    const { modelId, provider: providerId } = choice;
    return openTextModel(this.#parts.providers, { modelId, providerId }, abortSignal);
  }

  async write(
    model: TextModel,
    { instructions, prompt, temperature }: WorkflowPrompt,
    { agentId, abortSignal: signal }: RunContext,
  ): Promise<string> {
    const { text } = await writeText(
      model,
      { instructions, prompt, temperature, expectedTokens: EXPECTED_ANSWER_TOKENS, signal },
      { expenses: this.#parts.expenses, actor: { type: "agent", id: agentId || DEFAULT_AGENT_ID } },
    );
    return text;
  }
}
