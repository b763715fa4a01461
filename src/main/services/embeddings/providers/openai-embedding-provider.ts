import type { OpenAIProvider } from "@ai-sdk/openai";
import { z } from "zod";
import { CloudEmbeddingProvider, type CloudProviderOptions } from "./cloud-embedding-provider.ts";
import type { EmbeddingIntent } from "./embedding-provider.ts";
import { MAX_TOKENS_PER_INPUT, splitByTokenBudget, truncateToTokens } from "./openai-tokens.ts";

const ADDRESS = "https://api.openai.com/v1";
const DEFAULT_MODEL = "text-embedding-3-small";
const MAX_HALVINGS = 5;

const Positions = z.object({ data: z.array(z.object({ index: z.int() })) });

export class OpenAIEmbeddingProvider extends CloudEmbeddingProvider {
  readonly name = "openai";
  readonly requiresNormalization = false;
  readonly #client: () => Promise<OpenAIProvider>;

  constructor(options: CloudProviderOptions) {
    super(options, DEFAULT_MODEL);
    let client: Promise<OpenAIProvider> | undefined;
    this.#client = () => (client ??= connect(options.apiKey));
  }

  override async embedBatch(texts: readonly string[], _intent: EmbeddingIntent): Promise<number[][]> {
    this.logger?.debug("embedBatch called", { textCount: texts.length, model: this.model });
    const inputs = await truncateToTokens(texts);
    const truncatedCount = inputs.filter((input, index) => input !== texts[index]).length;
    if (truncatedCount > 0) {
      this.logger?.info("Truncated oversized inputs", { truncatedCount, maxTokens: MAX_TOKENS_PER_INPUT });
    }
    const subBatches = await splitByTokenBudget(inputs);
    if (subBatches.length > 1) {
      const sizes = subBatches.map(({ length }) => length);
      this.logger?.debug("Sub-batching by token budget", { subBatchCount: subBatches.length, sizes });
    }
    const vectors: number[][] = [];
    for (const subBatch of subBatches) vectors.push(...(await this.callEmbeddingApi(subBatch)));
    return vectors;
  }

  /** Where the service finds a text too long that we did not, that text is halved until it fits. */
  async callEmbeddingApi(texts: readonly string[]): Promise<number[][]> {
    const inputs = [...texts];
    const textCount = inputs.length;
    for (let attempt = 0; ; attempt++) {
      try {
        return await this.request(inputs);
      } catch (error) {
        const failure = this.describeFailure(error);
        const { message, rawMessage, status } = failure;
        if (status !== 400 || !isContextLengthError(rawMessage)) {
          this.logger?.error("embedBatch failed", { error: message, textCount, status });
          throw failure.toError();
        }
        const inputIndex = locateOversizedInput(rawMessage, inputs);
        if (inputIndex === undefined || attempt === MAX_HALVINGS) {
          this.logger?.error("embedBatch failed after retries", { error: message, textCount, attempt });
          throw new Error(message);
        }
        this.#halve(inputs, inputIndex, attempt + 1);
      }
    }
  }

  #halve(inputs: string[], inputIndex: number, attempt: number): void {
    const input = inputs[inputIndex]!;
    // The cut may go through the middle of a character, which the service would refuse.
    const half = input.slice(0, Math.floor(input.length / 2)).toWellFormed();
    inputs[inputIndex] = half;
    this.logger?.info("Retrying batch after truncating oversized input", {
      inputIndex,
      originalChars: input.length,
      truncatedChars: half.length,
      attempt,
    });
  }

  protected override async request(texts: readonly string[]): Promise<number[][]> {
    const client = await this.#client();
    const { embeddings, response } = await client
      .embeddingModel(this.model)
      .doEmbed({
        values: [...texts],
        providerOptions: { openai: { dimensions: this.dimensions } },
        ...this.callOptions,
      });
    const { data } = Positions.parse(response?.body);
    return embeddings
      .map((vector, position) => ({ vector, index: data[position]!.index }))
      .sort((one, other) => one.index - other.index)
      .map(({ vector }) => vector);
  }
}

async function connect(apiKey: string): Promise<OpenAIProvider> {
  const { createOpenAI } = await import("@ai-sdk/openai");
  return createOpenAI({ apiKey, baseURL: process.env.KESTRUNE_OPENAI_EMBEDDING_URL || ADDRESS });
}

function isContextLengthError(message: string): boolean {
  return /input\[\d+\]|maximum (?:context|input) length/i.test(message);
}

/** Which input a refusal for length is about. */
export function locateOversizedInput(message: string, inputs: readonly string[]): number | undefined {
  const named = /input\[(\d+)\]/.exec(message);
  if (named) {
    const index = Number(named[1]);
    return index < inputs.length ? index : undefined;
  }
  if (!message.includes("maximum context length")) return undefined;
  const lengths = inputs.map(({ length }) => length);
  return lengths.indexOf(Math.max(...lengths));
}
