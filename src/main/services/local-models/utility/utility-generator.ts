/*
 * Sets the contract between the code that prepares a utility request and the code that has a model
 * answer it. A generation carries the finished prompt together with the model, its compatibility
 * and the limits already worked out, so that an implementation needn't derive them again.
 */
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import type { UtilityCompatibility, UtilityResourcePolicy } from "./evaluate-utility-compatibility.ts";
import type { LocalUtilityRequest } from "./utility-request.ts";

export interface UtilityGeneration {
  readonly request: LocalUtilityRequest;
  readonly requestId: string;
  readonly prompt: string;
  readonly model: GgufMetadata;
  readonly compatibility: UtilityCompatibility;
  readonly resourcePolicy: UtilityResourcePolicy;
  readonly abortSignal: AbortSignal;
}

export interface UtilityReply {
  readonly text: string;
  /**
   * Callers should look at this or at the warnings before they rely on a complete text.
   */
  readonly finishReason?: string;
  readonly durationMs?: number;
  readonly loadDurationMs?: number | undefined;
  readonly usage?: { readonly inputTokens: number; readonly outputTokens: number };
  readonly warnings?: readonly string[];
  readonly modelPathBasename?: string;
  readonly modelPathHash?: string;
  readonly rssBytes?: number | undefined;
}

/** Has a model answer a prompt. Throws when there is no answer. */
export interface UtilityGenerator {
  generate(generation: UtilityGeneration): Promise<UtilityReply>;
}
