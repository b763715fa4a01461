import type { InvocationReceipt } from "./invocation-receipt.ts";

/** What a run's journal tells about one call of a model and the tools that the model called. */
export interface JournalStep {
  /** In US dollars. */
  readonly cost?: number;
  readonly commitStatus: "committed" | "rolled_back";
  readonly modelResponse: {
    readonly latencyMs: number;
    readonly toolCalls: readonly { readonly toolCallId: string; readonly args: unknown }[];
  };
  readonly toolResults: readonly JournalToolResult[];
}

export interface JournalToolResult {
  readonly toolCallId: string;
  readonly toolName: string;
  readonly result: unknown;
  /** Null where the call succeeded. */
  readonly error: string | null;
  readonly durationMs: number;
  /** Only tools that are actions leave one. */
  readonly invocationReceipt?: InvocationReceipt;
}
