import type { UtilityTaskKind } from "./utility-tasks.ts";

export type UtilityOutput =
  | { readonly kind: "text" }
  | { readonly kind: "json_object"; readonly schemaName?: string }
  | { readonly kind: "enum"; readonly labels: readonly string[] }
  | { readonly kind: "list"; readonly itemShape?: "text" | "json_object"; readonly maxItems?: number };

export type UtilityOutputKind = UtilityOutput["kind"];

export type UtilityPriority = "foreground" | "background";

/** On whose behalf the model works. */
export interface UtilityTrace {
  readonly runId?: string | undefined;
  readonly executionId?: string | undefined;
  readonly invocationId?: string | undefined;
  readonly actionId?: string | undefined;
  readonly actorId?: string | undefined;
  readonly vaultId?: string | undefined;
  readonly surface?: string | undefined;
}

/** A short text task for the embedded utility model. */
export interface LocalUtilityRequest {
  readonly requestId?: string;
  readonly taskKind: UtilityTaskKind;
  readonly priority?: UtilityPriority;
  readonly input: {
    readonly text: string;
    readonly contentType: "plain_text";
    readonly maxChars?: number;
    readonly estimatedTokens?: number;
  };
  readonly output: UtilityOutput;
  readonly instructions?: string;
  /** They tighten the bounds of the task and of the model, and never widen them. */
  readonly resourceLimits?: {
    readonly maxInputChars?: number;
    readonly maxContextTokens?: number;
    readonly maxOutputTokens?: number;
    readonly timeoutMs?: number;
    readonly abortSignal?: AbortSignal | undefined;
  };
  readonly modelSource?:
    | { readonly kind: "configured-embedded-gguf" }
    | { readonly kind: "explicit-embedded-gguf"; readonly modelPath: string };
  readonly trace?: UtilityTrace;
  /** Notes of the caller. */
  readonly metadata?: Readonly<Record<string, unknown>>;
}
