import type { CooperativeCancelSignal } from "../../../core/workers/cooperative-cancel-signal.ts";
import type { ModelDisposal } from "../chat-models/chat-models.ts";
import type { ModelCallOptions } from "../language-model.ts";

/**
 * What a conversation may take up, in tokens, unless memory is short. Each answer begins by reading all of it, which takes
 * minutes without a graphics card.
 */
export const LOCAL_GEMMA_CONTEXT_TOKENS = 16_384;

/** Has the model go on with a conversation. */
export interface LocalGemmaGenerateTask
  extends Pick<ModelCallOptions, "prompt" | "tools" | "toolChoice" | "responseFormat"> {
  readonly kind: "generate";
  readonly modelId: string;
  readonly modelPath: string;
  /** Whether the caller shows the answer as it comes. It comes whole either way. */
  readonly stream: boolean;
  /** Layers that the graphics card takes over. */
  readonly gpuLayers?: number | undefined;
  readonly params: Pick<
    ModelCallOptions,
    "maxOutputTokens" | "temperature" | "topP" | "topK" | "stopSequences" | "seed"
  >;
  /** Added by the pool. */
  readonly cancelSignal?: CooperativeCancelSignal;
}

export type LocalGemmaTask = LocalGemmaGenerateTask | { readonly kind: "dispose" };

export interface LocalGemmaToolCall {
  readonly toolCallId: string;
  readonly toolName: string;
  /** The arguments as JSON. */
  readonly input: string;
}

export interface LocalGemmaGenerateResult {
  readonly kind: "generate";
  /** Without the markup of tool calls. */
  readonly text: string;
  /** As the model wrote it, markup and all. */
  readonly textDeltas: readonly string[];
  readonly toolCalls: readonly LocalGemmaToolCall[];
  readonly finishReason: "stop" | "length" | "tool-calls" | "other";
  /** Estimated. */
  readonly usage: { readonly inputTokens: number; readonly outputTokens: number };
  readonly modelPath: string;
  readonly durationMs: number;
}

export type LocalGemmaTaskResult = LocalGemmaGenerateResult | ModelDisposal;
