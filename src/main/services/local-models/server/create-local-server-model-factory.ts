import { deriveModel } from "../derive-model.ts";
import type { ModelCallOptions, ModelFactory, ProviderModel } from "../language-model.ts";
import { breakMarkersInPrompt } from "./break-markers-in-prompt.ts";
import { fetchPatiently } from "./fetch-patiently.ts";
import type { LocalServerRequestPriority } from "./local-server-request.ts";
import type { LocalServerRequestScheduler } from "./local-server-request-scheduler.ts";
import { wrapModelWithSchedulerLease } from "./wrap-model-with-scheduler-lease.ts";

export interface LocalServerModelFactoryInput {
  readonly providerId: string;
  readonly baseUrl: string;
  readonly apiKey?: string | undefined;
  readonly requestTimeoutMs?: number | undefined;
  /** For a server that takes one request at a time. */
  readonly scheduler?: LocalServerRequestScheduler | undefined;
  readonly requestPriority?: LocalServerRequestPriority;
}

// A model that runs on a processor can take minutes for a long prompt.
const DEFAULT_REQUEST_TIMEOUT_MS = 10 * 60_000;

export async function createLocalServerModelFactory({
  providerId,
  baseUrl,
  apiKey,
  requestTimeoutMs = DEFAULT_REQUEST_TIMEOUT_MS,
  scheduler,
  requestPriority,
}: LocalServerModelFactoryInput): Promise<ModelFactory> {
  const { createOpenAICompatible } = await import("@ai-sdk/openai-compatible");
  const client = createOpenAICompatible({
    name: providerId,
    baseURL: baseUrl,
    includeUsage: true,
    fetch: fetchPatiently,
    // LM Studio refuses the older form, which has no schema.
    supportsStructuredOutputs: true,
    ...(apiKey && { apiKey }),
  });
  return (modelId) => {
    const model = guard(client.chatModel(modelId), requestTimeoutMs);
    return scheduler
      ? wrapModelWithSchedulerLease(model, {
          scheduler,
          ...(requestPriority && { priority: requestPriority }),
        })
      : model;
  };
}

export function combineAbortSignals(first: AbortSignal, second: AbortSignal): AbortSignal {
  return AbortSignal.any([first, second]);
}

function guard(model: ProviderModel, timeoutMs: number): ProviderModel {
  const guarded = ({ abortSignal, prompt, ...options }: ModelCallOptions): ModelCallOptions => {
    const timeout = AbortSignal.timeout(timeoutMs);
    return {
      ...options,
      prompt: breakMarkersInPrompt(prompt),
      abortSignal: abortSignal ? combineAbortSignals(abortSignal, timeout) : timeout,
    };
  };
  return deriveModel(model, {
    provider: "local-server",
    doGenerate: (options) => model.doGenerate(guarded(options)),
    doStream: (options) => model.doStream(guarded(options)),
  });
}
