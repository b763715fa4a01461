/*
 * Fits the results of a local runtime to the interface that callers use for any provider, either
 * whole or as a stream. Both ways ask the runtime for one finished result and describe its tool
 * calls, end and usage with the same helpers. They differ in failure: doGenerate rejects, while
 * the stream delivers an error part and closes. The runtime is handed in, so several models can
 * share it.
 */
import type {
  ModelCallOptions,
  ModelStreamPart,
  ModelStreamResult,
  ProviderModel,
} from "../language-model.ts";
import type { LocalGemmaRuntime } from "./local-gemma-runtime.ts";
import type { LocalGemmaGenerateResult } from "./local-gemma-task.ts";

const PROVIDER = "local-gemma";
const TEXT_ID = "local-gemma-text-1";

/** Offers a model on this machine as the clients of the cloud providers offer theirs. */
export class LocalGemmaLanguageModel implements ProviderModel {
  readonly specificationVersion = "v4";
  readonly provider = PROVIDER;
  readonly supportedUrls = {};
  readonly modelId: string;
  readonly runtime: LocalGemmaRuntime;

  constructor(modelId: string, runtime: LocalGemmaRuntime) {
    this.modelId = modelId;
    this.runtime = runtime;
  }

  async doGenerate(options: ModelCallOptions): Promise<Awaited<ReturnType<ProviderModel["doGenerate"]>>> {
    const result = await this.runtime.generate(this.modelId, options, false);
    // An answer that consists of tool calls alone gets no empty text part.
    const text = result.text ? [{ type: "text" as const, text: result.text }] : [];
    return {
      content: [...text, ...describeToolCalls(result)],
      ...describeEnd(result),
      warnings: [],
      response: { modelId: this.modelId, timestamp: new Date() },
    };
  }

  /** The answer comes in one burst, once the model has finished. */
  async doStream(options: ModelCallOptions): Promise<ModelStreamResult> {
    // Lets a reader who cancels the stream stop the generation, just as the caller's own signal
    // does. That one is optional, and AbortSignal.any takes no undefined, hence the filter.
    const reader = new AbortController();
    const signals = [options.abortSignal, reader.signal].filter((signal) => signal !== undefined);
    const stream = new ReadableStream<ModelStreamPart>({
      // The stream calls this at once when it is created, so the generation begins before anybody
      // reads.
      start: async (controller) => {
        const parts = await this.#generateParts({ ...options, abortSignal: AbortSignal.any(signals) });
        // A cancelled stream is closed already, and enqueue would throw.
        if (reader.signal.aborted) return;
        for (const part of parts) controller.enqueue(part);
        controller.close();
      },
      cancel: (reason) => reader.abort(reason),
    });
    return { stream };
  }

  async #generateParts(options: ModelCallOptions): Promise<ModelStreamPart[]> {
    try {
      // The await has to stay inside the try, or a rejection would pass the catch by.
      return this.#toParts(await this.runtime.generate(this.modelId, options, true));
    } catch (error) {
      // Stands alone, with neither a start nor a finish part around it.
      return [{ type: "error", error }];
    }
  }

  #toParts(result: LocalGemmaGenerateResult): ModelStreamPart[] {
    const pieces = listTextPieces(result);
    return [
      { type: "stream-start", warnings: [] },
      { type: "response-metadata", modelId: this.modelId, timestamp: new Date() },
      ...(pieces.length > 0
        ? [
            { type: "text-start" as const, id: TEXT_ID },
            ...pieces.map((delta) => ({ type: "text-delta" as const, id: TEXT_ID, delta })),
            { type: "text-end" as const, id: TEXT_ID },
          ]
        : []),
      ...describeToolCalls(result),
      { type: "finish", ...describeEnd(result) },
    ];
  }
}

/** What the model wrote piece by piece, unless that has markup of tool calls, which nobody wants to read. */
function listTextPieces({ text, textDeltas }: LocalGemmaGenerateResult): readonly string[] {
  if (!text) return [];
  // The pieces "Let me" and " look." join to the text "Let me look." and are passed on as they
  // are. If markup was stripped from the text, the two differ, and the text goes out as one piece.
  return textDeltas.join("").trim() === text ? textDeltas.filter(Boolean) : [text];
}

function describeToolCalls({ toolCalls }: LocalGemmaGenerateResult) {
  return toolCalls.map((call) => ({ type: "tool-call" as const, ...call }));
}

function describeEnd({ finishReason, usage, modelPath, durationMs }: LocalGemmaGenerateResult) {
  const { inputTokens, outputTokens } = usage;
  // No cache is reported, so the whole input counts as uncached. The counts are estimates, which
  // both raw and the metadata say.
  return {
    finishReason: { unified: finishReason, raw: finishReason },
    usage: {
      inputTokens: { total: inputTokens, noCache: inputTokens, cacheRead: 0, cacheWrite: 0 },
      outputTokens: { total: outputTokens, text: outputTokens, reasoning: 0 },
      raw: { estimated: true },
    },
    providerMetadata: { [PROVIDER]: { modelPath, durationMs, usageEstimated: true } },
  };
}
