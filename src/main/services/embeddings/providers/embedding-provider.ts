import type { HttpError } from "../../../core/errors/http-error.ts";

/** Whether a text will be stored or searched for. Some models embed the two differently. */
export type EmbeddingIntent = "document" | "query";

export type EmbeddingProviderName = "gemini" | "openai" | "local-llama";

export interface ApiKeyCheck {
  readonly ok: boolean;
  readonly error?: string;
  /** The service gave no answer, or none about the key: it may be good. */
  readonly isInconclusive?: true;
  /** The service takes no more texts for now. */
  readonly refusal?: HttpError;
}

/** Turns texts into vectors with one model. */
export interface EmbeddingProvider {
  readonly name: EmbeddingProviderName;
  /** Length of the vectors. */
  readonly dimensions: number;
  /** Whether the vectors must be brought to length 1 before they are stored or compared. */
  readonly requiresNormalization: boolean;
  /** Texts that one request can carry, where the service limits them. */
  readonly maxTextsPerRequest?: number;

  /** Embeds a word to see whether the service, or the model, can be used. Never fails. */
  validateApiKey(): Promise<ApiKeyCheck>;
  /** Answers one vector for each text, in their order. */
  embedBatch(texts: readonly string[], intent: EmbeddingIntent): Promise<number[][]>;
  embedQuery(text: string): Promise<number[]>;
}
