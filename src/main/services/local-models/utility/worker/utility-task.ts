import type { CooperativeCancelSignal } from "../../../../core/workers/cooperative-cancel-signal.ts";
import type { ModelDisposal } from "../../chat-models/chat-models.ts";
import type { LocalGpuLayers } from "../../llama-engine.ts";
import type { UtilityModelFamily, UtilityPromptFamily } from "../detect-utility-model-family.ts";

/** Begins the error of a prompt that doesn't fit the model's context. */
export const INPUT_TOO_LARGE = "LOCAL_UTILITY_INPUT_TOO_LARGE";

export interface UtilityGenerateTask {
  readonly kind: "generate";
  readonly modelPath: string;
  readonly prompt: string;
  /** Without it, the model file's own chat template holds. */
  readonly promptFamily?: UtilityPromptFamily;
  readonly modelFamily: UtilityModelFamily;
  readonly params: {
    readonly maxOutputTokens: number;
    /** In tokens. Only the task that loads the model sets it. */
    readonly contextSize: number;
    readonly temperature: number;
    readonly topP?: number;
    readonly topK?: number;
    readonly seed?: number;
    readonly stopSequences?: readonly string[];
  };
  /** Layers that the graphics card takes over. */
  readonly gpuLayers?: LocalGpuLayers;
  /** Added by the pool. */
  readonly cancelSignal?: CooperativeCancelSignal;
}

export type UtilityTask = UtilityGenerateTask | { readonly kind: "dispose" };

export interface UtilityGenerateResult {
  readonly kind: "generate";
  readonly text: string;
  readonly finishReason: "stop" | "length" | "other" | "error";
  /** Estimated. */
  readonly usage: { readonly inputTokens: number; readonly outputTokens: number };
  readonly modelPath: string;
  readonly durationMs: number;
  readonly loadDurationMs?: number;
  /** What the process held in memory after the model was loaded. */
  readonly rssBytes?: number;
}

export type UtilityTaskResult = UtilityGenerateResult | ModelDisposal;
