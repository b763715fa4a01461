import type { Confidence } from "./action-capabilities.ts";

export interface PlanStep {
  readonly actionId: string;
  readonly inputs?: unknown;
  readonly estimatedCost?: number;
  readonly affectsBlockCount?: number;
  readonly confidence?: Confidence;
}

/** What a batch operation is about to do, block by block. */
export interface PlanPreview {
  readonly plan: {
    readonly steps: readonly PlanStep[];
    readonly totalCostEstimate: number;
    readonly affectsBlockCount: number;
    readonly confidence: Confidence;
  };
  readonly runId: string;
  readonly actionId: string;
  readonly resolvedBlockIds: readonly number[];
}

export interface PlanPreviewPayload extends PlanPreview {
  /** Whether the operation can be undone by another action. */
  readonly hasCompensation: boolean;
}
