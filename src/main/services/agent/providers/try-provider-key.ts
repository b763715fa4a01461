import type { KeyVerdict } from "../../../../../shared/models/key-verdict.ts";
import { staticModelsForProvider } from "../../../../../shared/models/static-models.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { isSendableKey } from "../credentials/get-provider-credential.ts";
import { PROVIDER_BASE_URLS } from "../credentials/provider-base-urls.ts";
import type { CloudProviderType } from "../credentials/provider-credentials.ts";
import { explainModelFailure, ModelCallError, type ModelFailureKind } from "../errors/model-call-error.ts";
import { askToKeepNothing } from "./ask-to-keep-nothing.ts";
import { connectToCloudProvider } from "./provider-instance.ts";

const TIMEOUT_MS = 15_000;
/** The fewest that every provider takes. */
const MAX_OUTPUT_TOKENS = 16;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.providers");

/**
 * Has the provider's cheapest model answer with a word: lists of models are also shown to accounts without credit. Never
 * fails.
 */
export async function tryProviderKey(
  type: CloudProviderType,
  apiKey: string,
  baseURL = PROVIDER_BASE_URLS[type],
): Promise<KeyVerdict> {
  const verdict = isSendableKey(apiKey) ? await askForWord(type, { apiKey, baseURL }) : "wrong-key";
  logger.info("Tried the key of a provider", { provider: type, verdict });
  return verdict;
}

async function askForWord(
  type: CloudProviderType,
  access: { readonly apiKey: string; readonly baseURL: string },
): Promise<KeyVerdict> {
  const modelId = cheapestModelOf(type);
  const timeout = AbortSignal.timeout(TIMEOUT_MS);
  try {
    const { generateText } = await import("ai");
    const provider = await connectToCloudProvider(type, access);
    await generateText({
      model: askToKeepNothing(provider(modelId), type),
      prompt: "Say yes.",
      maxOutputTokens: MAX_OUTPUT_TOKENS,
      maxRetries: 0,
      abortSignal: timeout,
    });
    return "accepted";
  } catch (error) {
    if (timeout.aborted) return "no-connection";
    const failure = explainModelFailure(error, { providerId: type, modelId });
    return failure instanceof ModelCallError ? toVerdict(failure.kind) : "unclear";
  }
}

/** Whether an account has this one model, and what that can read, says nothing about its key. */
const toVerdict = (kind: ModelFailureKind): KeyVerdict =>
  kind === "unknown-model" || kind === "too-long" ? "accepted" : kind;

function cheapestModelOf(type: CloudProviderType): string {
  const current = staticModelsForProvider(type).filter(({ lifecycle }) => !lifecycle);
  return current.reduce((cheapest, model) => (model.outputCost < cheapest.outputCost ? model : cheapest)).id;
}
