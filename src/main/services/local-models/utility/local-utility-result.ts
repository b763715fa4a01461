/*
 * Describes how a utility request ended. Success and failure share one base and are told apart by
 * ok, so a caller has to check it before reading output or error. Failures travel in this type
 * with a code to branch on.
 */
import type { GgufMetadata } from "../gguf/read-gguf-metadata.ts";
import type { UtilityCompatibility } from "./evaluate-utility-compatibility.ts";
import type { UtilityPriority } from "./utility-request.ts";
import type { UtilityTaskKind } from "./utility-tasks.ts";

export type LocalUtilityErrorCode =
  | "queue-full"
  | "model-not-configured"
  | "metadata-inspection-failed"
  | "unsupported-capability"
  | "runtime-unavailable"
  | "generation-cancelled"
  | "generation-timeout"
  | "generation-failed"
  | "output-parser-failed";

export interface LocalUtilityError {
  readonly code: LocalUtilityErrorCode;
  readonly message: string;
  /**
   * What was thrown underneath, present only when the failure came from another error.
   */
  readonly cause?: unknown;
}

/** In milliseconds. A step that was not reached has none. */
export interface UtilityTimings {
  readonly queueMs?: number;
  readonly metadataMs?: number;
  readonly generationMs?: number;
  readonly parsingMs?: number;
  readonly totalMs: number;
}

interface UtilityResultBase {
  readonly requestId: string;
  readonly taskKind: UtilityTaskKind;
  readonly priority: UtilityPriority;
  /**
   * Null when the request ended before the metadata was read, for instance because the queue was
   * full.
   */
  readonly model: GgufMetadata | null;
  /**
   * Also present when the model was refused, and then its diagnostics tell why.
   */
  readonly compatibility: UtilityCompatibility | null;
  readonly timings: UtilityTimings;
  readonly warnings: readonly string[];
}

export type LocalUtilityResult =
  | (UtilityResultBase & { readonly ok: true; readonly output: unknown; readonly rawText: string })
  | (UtilityResultBase & {
      readonly ok: false;
      readonly error: LocalUtilityError;
      /** What the model said, when it was not what was asked for. */
      readonly rawText?: string;
    });
