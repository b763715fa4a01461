/*
 * Holds what embedding services reached over the network have in common: key, model, vector length
 * and the options of each call. A subclass supplies `request`, which key checks use directly, and
 * `embedBatch`, through which single queries go as a batch of one. Errors pass through
 * `describeFailure`, which hands over the key so that it can be removed from the message.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type {
  ApiKeyCheck,
  EmbeddingIntent,
  EmbeddingProvider,
  EmbeddingProviderName,
} from "./embedding-provider.ts";
import { EmbeddingRequestFailure } from "./embedding-request-failure.ts";

export const DEFAULT_DIMENSIONS = 768;

export interface CloudProviderOptions {
  readonly apiKey: string;
  /** The provider's default when absent. */
  readonly model?: string | undefined;
  readonly dimensions?: number | undefined;
  readonly logger?: NamedLogger | undefined;
  /** Ends requests that are under way. */
  readonly abortSignal?: AbortSignal | undefined;
  /** Sent along with each request. */
  readonly headers?: Readonly<Record<string, string>> | undefined;
}

/** An embedding service on the internet. No message that leaves it holds the key. */
export abstract class CloudEmbeddingProvider implements EmbeddingProvider {
  abstract readonly name: EmbeddingProviderName;
  abstract readonly requiresNormalization: boolean;
  readonly dimensions: number;
  protected readonly model: string;
  protected readonly logger: NamedLogger | undefined;
  /** What all requests have in common. */
  protected readonly callOptions: { abortSignal?: AbortSignal; headers?: Record<string, string> };
  readonly #apiKey: string;

  constructor(
    { apiKey, model, dimensions, logger, abortSignal, headers }: CloudProviderOptions,
    defaultModel: string,
  ) {
    this.#apiKey = apiKey;
    // An empty model name falls back to the default too, whereas only absent dimensions do.
    this.model = model || defaultModel;
    this.dimensions = dimensions ?? DEFAULT_DIMENSIONS;
    this.logger = logger;
    // Spreading undefined adds nothing, so an option that wasn't given leaves no key behind.
    this.callOptions = { ...(abortSignal && { abortSignal }), ...(headers && { headers }) };
  }

  abstract embedBatch(texts: readonly string[], intent: EmbeddingIntent): Promise<number[][]>;

  protected abstract request(texts: readonly string[]): Promise<number[][]>;

  async validateApiKey(): Promise<ApiKeyCheck> {
    try {
      // Goes around `embedBatch`, so a check costs one request with one short text, and its
      // failure arrives here as thrown by `request`.
      await this.request(["test"]);
      this.logger?.info("API key validated", { model: this.model });
      return { ok: true };
    } catch (error) {
      const failure = this.describeFailure(error);
      this.logger?.error("API key validation failed", { error: failure.message });
      return failure.toKeyCheck();
    }
  }

  async embedQuery(text: string): Promise<number[]> {
    const [vector] = await this.embedBatch([text], "query");
    if (!vector) throw new Error("The embedding service returned no vector for the query");
    return vector;
  }

  protected describeFailure(error: unknown): EmbeddingRequestFailure {
    return new EmbeddingRequestFailure(error, this.#apiKey);
  }
}
