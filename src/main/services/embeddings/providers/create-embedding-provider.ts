/*
 * Picks the provider class by name and checks what it can't do without, so that a missing key,
 * model path or worker pool shows here and not at the first text. The cloud providers get the
 * options as a whole, the local one only those that concern it.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import { getLocalLlamaStatusStore } from "../local-llama-status-store.ts";
import type { EmbeddingProvider, EmbeddingProviderName } from "./embedding-provider.ts";
import { geminiAllowances } from "./gemini-allowance.ts";
import { GeminiEmbeddingProvider } from "./gemini-embedding-provider.ts";
import { LocalLlamaEmbeddingProvider } from "./local-llama-embedding-provider.ts";
import { OpenAIEmbeddingProvider } from "./openai-embedding-provider.ts";

/**
 * Also the order in which the error for an unknown name lists them. The switch below doesn't read
 * this list, so a new name needs a case there as well.
 */
export const EMBEDDING_PROVIDER_NAMES: readonly EmbeddingProviderName[] = ["gemini", "openai", "local-llama"];

export interface EmbeddingProviderOptions {
  /** For the services on the internet. */
  readonly apiKey?: string | undefined;
  /** The provider's default when absent. */
  readonly model?: string | undefined;
  readonly dimensions?: number | undefined;
  readonly logger?: NamedLogger | undefined;
  /** Ends requests to a service that are under way. */
  readonly abortSignal?: AbortSignal | undefined;
  /** Sent along with each request to a service. */
  readonly headers?: Readonly<Record<string, string>> | undefined;
  /** For local models. */
  readonly modelPath?: string | undefined;
  readonly workerPool?: Pick<WorkerPoolSubsystem, "runTask"> | undefined;
}

/** Builds a provider without a request to anyone. */
export function createEmbeddingProvider(name: string, options: EmbeddingProviderOptions): EmbeddingProvider {
  const { apiKey, modelPath, workerPool, dimensions, logger } = options;
  // The name is any string, so the compiler doesn't tell when a case is missing; such a name ends
  // in the default.
  switch (name) {
    case "gemini":
      if (!apiKey) throw new Error("Gemini provider requires an API key");
      // The key is set again because the check has narrowed only the local variable, not the
      // optional field in `options`. The allowance is looked up by key, not by provider.
      return new GeminiEmbeddingProvider({ ...options, apiKey }, geminiAllowances.of(apiKey));
    case "openai":
      if (!apiKey) throw new Error("OpenAI provider requires an API key");
      return new OpenAIEmbeddingProvider({ ...options, apiKey });
    case "local-llama": {
      if (!modelPath) throw new Error("Local-llama provider requires modelPath");
      if (!workerPool) throw new Error("Local-llama provider requires workerPool");
      const statusStore = getLocalLlamaStatusStore();
      // Model name, headers and abort signal aren't passed on, so they have no effect on a local
      // model.
      return new LocalLlamaEmbeddingProvider({ modelPath, workerPool, dimensions, logger, statusStore });
    }
    default:
      throw new Error(
        `Unknown embedding provider: '${name}'. Valid providers: ${EMBEDDING_PROVIDER_NAMES.join(", ")}`,
      );
  }
}
