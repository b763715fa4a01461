import { basename } from "node:path";
import type { LlamaEmbeddingContext, LlamaModel } from "node-llama-cpp";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { l2Norm, l2Normalize } from "../providers/l2-normalize.ts";

// The memory that a text takes up grows with the square of its length.
const MOST_TOKENS = 2048;
// The engine adds one at each end and keeps one free.
const OTHER_TOKENS = 3;
const MOST_CHARS_PER_TOKEN = 16;

const UNIT_LENGTH_TOLERANCE = 0.01;

/** A model in memory, ready to embed. */
export class LocalEmbedModelContext {
  /** Of the file itself, whatever links lead to it. */
  readonly modelPath: string;
  readonly dimensions: number;
  /** Tasks that are at work with it. */
  users = 0;
  readonly #model: LlamaModel;
  readonly #context: LlamaEmbeddingContext;
  readonly #maxTokens: number;
  #preNormalized: boolean | undefined;

  private constructor(
    modelPath: string,
    model: LlamaModel,
    context: LlamaEmbeddingContext,
    maxTokens: number,
  ) {
    this.modelPath = modelPath;
    this.dimensions = model.embeddingVectorSize;
    this.#model = model;
    this.#context = context;
    this.#maxTokens = maxTokens;
  }

  static async create(modelPath: string, model: LlamaModel): Promise<LocalEmbedModelContext> {
    if (typeof model.createEmbeddingContext !== "function" || typeof model.dispose !== "function") {
      throw new Error(
        "LOCAL_LLAMA_LOAD_ERROR: The binding returned a model of an unexpected shape: it can't embed or be disposed",
      );
    }
    const contextSize = Math.min(model.trainContextSize, MOST_TOKENS);
    // In one batch, since a vector is made of all of its text.
    const context = await model.createEmbeddingContext({ contextSize, batchSize: contextSize, threads: 0 });
    if (!(model.embeddingVectorSize > 0)) {
      throw new Error(`LOCAL_LLAMA_LOAD_ERROR: invalid embedding dimensions (${model.embeddingVectorSize})`);
    }
    return new LocalEmbedModelContext(modelPath, model, context, contextSize - OTHER_TOKENS);
  }

  get modelName(): string {
    return basename(this.modelPath);
  }

  /** Whether its vectors come with length 1. Its first vector tells. */
  get preNormalized(): boolean {
    return this.#preNormalized ?? false;
  }

  /** Gives an empty vector for a text without tokens. */
  async embed(text: string, logger: NamedLogger): Promise<number[]> {
    const start = text.slice(0, this.#maxTokens * MOST_CHARS_PER_TOKEN);
    const tokens = this.#model.tokenize(start).slice(0, this.#maxTokens);
    const { vector } = await this.#context.getEmbeddingFor(tokens);
    if (vector.length === 0) return [];
    if (vector.length !== this.dimensions) {
      throw new Error(
        `LOCAL_LLAMA_DIM_MISMATCH: vector length ${vector.length} does not match scratch buffer ${this.dimensions}`,
      );
    }
    if (this.#preNormalized === undefined) this.#probe(vector, logger);
    return [...vector];
  }

  async embedNormalized(text: string, logger: NamedLogger): Promise<number[]> {
    const vector = await this.embed(text, logger);
    return this.preNormalized ? vector : l2Normalize(vector);
  }

  /** Answers what could not be released. */
  async dispose(): Promise<{ readonly context?: string; readonly model?: string }> {
    const context = await failureOf(() => this.#context.dispose());
    const model = await failureOf(() => this.#model.dispose());
    return { ...(context && { context }), ...(model && { model }) };
  }

  #probe(vector: readonly number[], logger: NamedLogger): void {
    const preNormalized = Math.abs(l2Norm(vector) - 1) < UNIT_LENGTH_TOLERANCE;
    this.#preNormalized = preNormalized;
    logger.info("Probed model normalization", { modelName: this.modelName, preNormalized });
    logger.debug("Probed model normalization (full path)", { modelPath: this.modelPath });
  }
}

async function failureOf(work: () => Promise<void>): Promise<string | undefined> {
  try {
    await work();
    return undefined;
  } catch (error) {
    return messageOf(error) || "unknown failure";
  }
}
