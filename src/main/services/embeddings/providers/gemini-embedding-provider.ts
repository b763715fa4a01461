import type { GoogleProvider } from "@ai-sdk/google";
import { z } from "zod";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { CloudEmbeddingProvider, type CloudProviderOptions } from "./cloud-embedding-provider.ts";
import type { EmbeddingIntent } from "./embedding-provider.ts";
import type { GeminiAllowance } from "./gemini-allowance.ts";

const ADDRESS = "https://generativelanguage.googleapis.com/v1beta";
const DEFAULT_MODEL = "gemini-embedding-001";
const TASK_TYPES = { document: "RETRIEVAL_DOCUMENT", query: "RETRIEVAL_QUERY" } as const;

// The service leaves empty lists out of its JSON.
const Vector = z.object({ values: z.array(z.number()).default([]) });
const SparseAnswer = z.object({ embedding: Vector.optional(), embeddings: z.array(Vector).default([]) });

export class GeminiEmbeddingProvider extends CloudEmbeddingProvider {
  readonly name = "gemini";
  readonly requiresNormalization = true;
  /** The service refuses more. */
  readonly maxTextsPerRequest = 100;
  readonly #client: () => Promise<GoogleProvider>;
  readonly #allowance: GeminiAllowance;

  constructor(options: CloudProviderOptions, allowance: GeminiAllowance) {
    super(options, DEFAULT_MODEL);
    this.#allowance = allowance;
    let client: Promise<GoogleProvider> | undefined;
    this.#client = () => (client ??= connect(options.apiKey));
  }

  override async embedBatch(texts: readonly string[], intent: EmbeddingIntent): Promise<number[][]> {
    const taskType = TASK_TYPES[intent];
    const textCount = texts.length;
    this.logger?.debug("embedBatch called", { textCount, taskType, model: this.model });
    try {
      const vectors: number[][] = [];
      for (const part of chunksOf(texts, this.maxTextsPerRequest)) {
        vectors.push(...(await this.request(part, taskType)));
      }
      return vectors;
    } catch (error) {
      const failure = this.describeFailure(error);
      const { message, status } = failure;
      this.logger?.error("embedBatch failed", { error: message, textCount, status });
      throw failure.toError();
    }
  }

  override embedQuery(text: string): Promise<number[]> {
    return this.#allowance.sendNow(() => super.embedQuery(text));
  }

  protected override async request(texts: readonly string[], taskType?: string): Promise<number[][]> {
    const client = await this.#client();
    const google = { outputDimensionality: this.dimensions, ...(taskType && { taskType }) };
    try {
      const { embeddings } = await client
        .embeddingModel(this.model)
        .doEmbed({ values: [...texts], providerOptions: { google }, ...this.callOptions });
      return embeddings;
    } catch (error) {
      return readSparseAnswer(error);
    }
  }
}

async function connect(apiKey: string): Promise<GoogleProvider> {
  const { createGoogle } = await import("@ai-sdk/google");
  return createGoogle({ apiKey, baseURL: process.env.KESTRUNE_GEMINI_EMBEDDING_URL || ADDRESS });
}

/** The client takes an answer without vectors for a failure. */
function readSparseAnswer(error: unknown): number[][] {
  const { statusCode, responseBody } = error as { statusCode?: number; responseBody?: string };
  if (statusCode !== 200 || !responseBody) throw error;
  const { embedding, embeddings } = SparseAnswer.parse(JSON.parse(responseBody));
  return (embedding ? [embedding] : embeddings).map(({ values }) => values);
}
