import type { LanguageModelCallOptions, ModelMessage, ToolSet } from "ai";
import type { RunUsage } from "../../events/run-moments.ts";
import type { StepToolCall } from "../../memory/journal/agent-step.ts";

/** What a model is about to be given. */
export interface ModelCallArguments extends LanguageModelCallOptions {
  readonly system: string;
  readonly messages: readonly ModelMessage[];
  readonly tools: ToolSet;
}

export interface ModelCallResponse {
  readonly responseText: string | null;
  /** "unknown" where the provider gives none. */
  readonly finishReason: string;
  readonly usage: RunUsage;
  readonly proposedToolCalls: readonly StepToolCall[];
}

/** Looks at every call of a run's model and may change what goes in and what comes out. */
export interface TurnInterceptor {
  beforeModelCall?(call: ModelCallArguments): ModelCallArguments | Promise<ModelCallArguments>;
  afterModelCall?(
    response: ModelCallResponse,
    call: ModelCallArguments,
  ): ModelCallResponse | Promise<ModelCallResponse>;
}
