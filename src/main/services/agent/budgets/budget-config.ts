/** What a run may use up. Null is no limit. */
export interface BudgetConfig {
  readonly maxSteps: number;
  readonly maxPromptTokens: number | null;
  readonly maxCompletionTokens: number | null;
  readonly maxTotalTokens: number | null;
  /** A run that takes longer counts as slow and goes on. */
  readonly softWallClockMs?: number | null;
  readonly maxWallClockMs: number;
  readonly maxToolCalls: number | null;
  readonly maxConsecutiveToolErrors: number;
  readonly maxRepeatedToolCalls: number | null;
  /** Of this run. */
  readonly maxCostUsd: number | null;
  /** Of everything that is spent in one day. */
  readonly dailyMaxUsd?: number | null;
  readonly maxApprovalEscalations: number | null;
  readonly maxWriteActions: number | null;
}

export const DEFAULT_RUN_BUDGET: BudgetConfig = {
  maxSteps: 25,
  maxPromptTokens: null,
  maxCompletionTokens: null,
  maxTotalTokens: null,
  softWallClockMs: 5 * 60_000,
  maxWallClockMs: 15 * 60_000,
  maxToolCalls: null,
  maxConsecutiveToolErrors: 5,
  maxRepeatedToolCalls: null,
  maxCostUsd: null,
  dailyMaxUsd: null,
  maxApprovalEscalations: null,
  maxWriteActions: null,
};

/** What a run has used up so far. */
export interface RunConsumption {
  readonly currentStep: number;
  readonly accumulatedUsage: {
    readonly promptTokens: number;
    readonly completionTokens: number;
    readonly totalTokens: number;
  };
  /** Epoch milliseconds. */
  readonly startedAt: number;
  /** How long it has waited for answers of its user, which takes none of its time. */
  readonly waitedMs?: number;
  readonly toolCallCount: number;
  readonly consecutiveToolErrors: number;
  readonly repeatedToolCallCount: number;
  /** In US dollars. */
  readonly accumulatedCost: number;
  readonly approvalEscalationCount: number;
  readonly writeActionCount: number;
}
