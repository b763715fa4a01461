import type { ModelInfo } from "../../../../../../shared/models/model-info.ts";
import { supposeModelInfo } from "../../../../../../shared/models/model-table.ts";
import { getStaticModelInfo } from "../../../../../../shared/models/static-models.ts";
import type { ProviderModel } from "../../../local-models/language-model.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import { fetchProviderCredential } from "../../credentials/get-provider-credential.ts";
import { PROVIDER_BASE_URLS } from "../../credentials/provider-base-urls.ts";
import { PROVIDER_CREDENTIALS, type ProviderCredential } from "../../credentials/provider-credentials.ts";
import { nameLimit } from "../../engine/steps/explain-stop.ts";
import { explainModelFailure } from "../../errors/model-call-error.ts";
import { estimateTokens } from "../../memory/history/estimate-tokens.ts";
import { askToKeepNothing } from "../../providers/ask-to-keep-nothing.ts";
import { connectToCloudProvider, type ProviderInstance } from "../../providers/provider-instance.ts";
import type { ProviderManager } from "../../providers/provider-manager.ts";
import type { ModelExpenses } from "../../usage/model-expenses.ts";
import type { RunContext } from "./knowledge-step.ts";

export interface WorkflowModelParts {
  /** Knows the models that are not on the internet. */
  readonly providers: Pick<ProviderManager, "ensureProvidersInitialized" | "getProvider" | "getModelInfo">;
  readonly expenses: Pick<ModelExpenses, "begin" | "getRunBudget">;
  readonly getCredential?: (credentialProvider: string) => string | Promise<string>;
  readonly baseUrls?: typeof PROVIDER_BASE_URLS;
}

type ModelChoice = NonNullable<RunContext["scopeParams"]["modelConfig"]>;

export interface WorkflowModel {
  readonly handle: ProviderModel;
  readonly info: ModelInfo;
}

export interface WorkflowPrompt {
  readonly instructions: string;
  readonly prompt: string;
  readonly temperature: number;
}

const DEFAULT_MODEL: ModelChoice = { provider: "google", modelId: "gemini-2.0-flash" };
const EXPECTED_ANSWER_TOKENS = 1000;

/** The models that write a workflow's queries and answers. What they cost counts like everything that agents do. */
export class WorkflowModels {
  readonly #parts: WorkflowModelParts;
  readonly #clients = new Map<string, ProviderInstance>();

  constructor(parts: WorkflowModelParts) {
    this.#parts = parts;
  }

  /** Fails where there is no such provider, or no key for it. */
  async resolveWorkflowModel({ provider, modelId }: ModelChoice = DEFAULT_MODEL): Promise<WorkflowModel> {
    const credential = PROVIDER_CREDENTIALS.find(({ providerId }) => providerId === provider);
    if (credential) {
      const client = this.#clients.get(provider) ?? (await this.#connect(credential));
      const info = getStaticModelInfo(modelId) ?? supposeModelInfo(credential.type, modelId);
      return { handle: askToKeepNothing(client(modelId), credential.type), info };
    }
    const { providers } = this.#parts;
    await providers.ensureProvidersInitialized();
    const handle = providers.getProvider(modelId, { providerId: provider });
    const info = providers.getModelInfo(modelId, provider);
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

  async #connect({ credentialProvider, providerId, type }: ProviderCredential): Promise<ProviderInstance> {
    const { getCredential = fetchProviderCredential, baseUrls = PROVIDER_BASE_URLS } = this.#parts;
    const access = { apiKey: await getCredential(credentialProvider), baseURL: baseUrls[type] };
    const client = await connectToCloudProvider(type, access);
    this.#clients.set(providerId, client);
    return client;
  }
}
