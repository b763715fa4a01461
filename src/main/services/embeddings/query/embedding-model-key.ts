import { EMBEDDING_PROVIDER_NAMES } from "../providers/create-embedding-provider.ts";
import type { EmbeddingProviderName } from "../providers/embedding-provider.ts";

export interface EmbeddingModelKey {
  readonly provider: EmbeddingProviderName;
  readonly model: string;
}

/** For collections that name no model. */
export const DEFAULT_EMBEDDING_MODEL_KEY = "gemini:gemini-embedding-001";

const PROVIDER_ALIASES = new Map([
  ["google", "gemini"],
  ["local", "local-llama"],
]);

// What collections hold that were made before their first vector, or without a word on the model.
const PLACEHOLDERS = new Set(["", "default", "unknown"]);

/** Splits "provider:model". */
export function parseEmbeddingModelKey(key: string): EmbeddingModelKey {
  const colon = key.indexOf(":");
  if (colon <= 0 || colon === key.length - 1) {
    throw new Error(
      `Invalid model key format: '${key}'. Expected 'provider:model' (e.g. 'openai:text-embedding-3-small')`,
    );
  }
  const name = key.slice(0, colon);
  const provider = EMBEDDING_PROVIDER_NAMES.find((known) => known === (PROVIDER_ALIASES.get(name) ?? name));
  if (!provider) {
    const valid = EMBEDDING_PROVIDER_NAMES.join(", ");
    throw new Error(`Unknown embedding provider: '${name}'. Valid providers: ${valid}`);
  }
  return { provider, model: key.slice(colon + 1) };
}

export function isPlaceholderModelKey(stored: string | null): boolean {
  return stored === null || PLACEHOLDERS.has(stored);
}

/** The model key that a collection stands for, by what it holds. */
export function readStoredModelKey(stored: string | null): string {
  return stored === null || isPlaceholderModelKey(stored) ? DEFAULT_EMBEDDING_MODEL_KEY : stored;
}
