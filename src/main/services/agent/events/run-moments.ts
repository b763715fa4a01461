/** What becomes known in the course of an agent run. Times are in milliseconds, costs in US dollars. */

export interface RunUsage {
  /**
   * Told by publishStepFinished a second time, as gen_ai.usage.input_tokens; completionTokens
   * likewise, as output_tokens.
   */
  readonly promptTokens: number;
  readonly completionTokens: number;
  readonly totalTokens: number;
  /** Part of the completion. */
  readonly reasoningTokens?: number;
  /** What of the prompt the provider still had. */
  readonly cachedTokens?: number;
}

export interface RunStart {
  readonly model: string;
  readonly toolCount: number;
  /**
   * Kept in the start event, from which rebuildRun takes it as the start of the run.
   */
  readonly startedAt: number;
  readonly systemPrompt: string;
  /** What the user has said; absent where nobody has said anything. */
  readonly prompt?: string;
  /**
   * Copied when published, so the caller keeps its own list.
   */
  readonly toolNames: readonly string[];
  /** Activities are listed by their vaults. */
  readonly vaultId?: string | undefined;
}

/**
 * publishStepStarted spreads the whole object into the record, so a field added here is published
 * without further change.
 */
export interface StepStart {
  readonly stepNumber: number;
  readonly messagesCount: number;
  readonly toolsAvailable: readonly string[];
  readonly toolSearch?: unknown;
  readonly visibleToolCatalogTokenEstimate?: number;
  readonly systemPromptHash: string;
  readonly remainingBudget: unknown;
}

export interface StepEnd {
  readonly stepNumber: number;
  readonly usage: RunUsage;
  readonly finishReason: string;
  readonly latencyMs: number;
  readonly toolCallCount: number;
  /**
   * Stored with the step and added up by rebuildRun into the accumulated cost.
   */
  readonly costUsd: number;
}

/**
 * Values the provider didn't report may be missing or undefined; both are left out of the event.
 */
export interface ModelCall {
  readonly stepNumber: number;
  readonly model: string;
  readonly durationMs: number;
  readonly provider?: string | undefined;
  readonly finishReason?: string | undefined;
  readonly usage?: {
    readonly inputTokens?: number | undefined;
    readonly outputTokens?: number | undefined;
    readonly totalTokens?: number | undefined;
  };
  readonly providerMetadata?: unknown;
}

export interface ToolCall {
  readonly stepNumber: number;
  readonly toolName: string;
  readonly toolCallId: string;
  /**
   * Redacted for the record, but passed unchanged to watchers.
   */
  readonly args: unknown;
}

export interface ToolResult {
  readonly stepNumber: number;
  readonly toolName: string;
  readonly toolCallId: string;
  readonly result: unknown;
  /**
   * Null means success. An empty string counts as a failure, since the publisher compares with
   * null.
   */
  readonly error: string | null;
  readonly durationMs: number;
}

export interface RunCompletion {
  /**
   * Null when there is no text; watchers then get "" as content.
   */
  readonly finalText: string | null;
  readonly stepCount: number;
  readonly totalUsage: RunUsage;
  readonly durationMs: number;
  readonly finishReason: string;
  /** "budget-exceeded" when the run had used up what it may. */
  readonly stopCondition: string;
  readonly totalCostUsd: number;
  readonly stepFinishReasons?: readonly string[];
  readonly errorStepCount?: number;
  readonly hadModelErrorSteps?: boolean;
  /**
   * Without it the event has no clock fields and no outcome detail either.
   */
  readonly wallClock?: {
    readonly elapsedMs: number;
    /**
     * Null is published as it is, not left out.
     */
    readonly softWallClockMs: number | null;
    readonly maxWallClockMs: number;
    readonly overSoftWallClock: boolean;
  };
}

export interface RunAbort {
  readonly stepCount: number;
  readonly durationMs: number;
  readonly stopCondition: string;
  /**
   * Leave it out if there was no text: an empty string is told as partial text.
   */
  readonly partialText?: string;
}

export interface RunCancellation {
  readonly stepCount?: number;
  readonly durationMs?: number;
  readonly stopCondition: string;
}

/**
 * A missing stepCount or durationMs becomes null here, but 0 in a plain cancellation.
 */
export interface RunFailure extends RunCancellation {
  readonly error: string | { readonly message: string; readonly code?: string };
}

export interface ElicitationEnd {
  readonly elicitationId: string;
  readonly serverId: string;
  readonly serverName: string;
  readonly elapsedMs: number;
  /**
   * Content that is missing is published as null.
   */
  readonly response: { readonly action: string; readonly content?: unknown };
  readonly metadata?: unknown;
}

export interface ElicitationNews {
  /**
   * Used as the type of the bus event without any mapping.
   */
  readonly eventType: string;
  readonly rendererChannel: string;
  readonly severity?: string;
  readonly data: Readonly<Record<string, unknown>>;
}

export interface RunEvaluation {
  readonly specId: string;
  readonly passed: boolean;
  readonly trajectoryMatch: boolean | null;
  readonly divergenceStep: number | null;
  readonly outcomePassCount: number;
  readonly outcomeTotal: number;
  readonly judgeScore: number | null;
  /**
   * Published twice, under this name and as grade.
   */
  readonly judgeGrade: string | null;
  /** Whether later runs are measured by this one. */
  readonly golden?: boolean;
}
