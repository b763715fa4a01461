import type { ActionSurface, Confidence } from "../../../../shared/actions/action-capabilities.ts";
import type { ApprovalResolution, PolicyGate } from "./action-result.ts";
import type { PolicyDecision } from "./policy-decision.ts";

interface Invoked {
  readonly invocationId: string;
  readonly actionId: string;
}

/** What came back from an action that a run invoked. */
export interface EnrichedToolResult {
  /** Null where the caller does not know the run's step. */
  readonly stepNumber: number | null;
  readonly toolName: string;
  readonly toolCallId: string;
  readonly result: unknown;
  readonly success: boolean;
  readonly empty: boolean;
  readonly resultSizeBytes: number;
  readonly durationMs: number;
  readonly errorType: string | null;
  readonly errorMessage: string | null;
  readonly externalRecordIds: readonly string[] | null;
}

/** What an agent run tells about the actions that it invokes. */
export interface RunPublisher {
  publishPolicyDecision(
    event: Invoked & {
      readonly gate: PolicyGate;
      readonly decision: PolicyDecision;
      readonly domain: string;
      readonly surface: ActionSurface | null;
      readonly reasonKind: string;
      readonly reasonDetails: unknown;
      readonly durationMs: number;
    },
  ): void;
  publishHITLRequested(
    event: Invoked & {
      readonly requestId: string;
      readonly kind: string;
      readonly title: string;
      readonly description: string;
    },
  ): void;
  publishHITLResolved(
    event: Invoked & {
      readonly requestId: string;
      readonly kind: string;
      readonly approved: boolean;
      readonly resolvedAs: ApprovalResolution | "cancelled";
      readonly elapsedMs: number;
      readonly userReasoning: string | null;
    },
  ): void;
  publishCostPreviewRequested(
    event: Invoked & {
      readonly estimatedUsd: number;
      readonly confidence: Confidence;
      readonly thresholdUsd: number;
    },
  ): void;
  publishCostPreviewResolved(
    event: Invoked & {
      readonly accepted: boolean;
      readonly elapsedMs: number;
      readonly resolvedAs: ApprovalResolution;
    },
  ): void;
  publishEnrichedToolResult(event: EnrichedToolResult): void;
}

const publishers = new Map<string, RunPublisher>();

/** The owner of a run registers its publisher before the run's first action, and removes it at the run's end. */
export function registerRunPublisher(runExecutionId: string, publisher: RunPublisher): void {
  publishers.set(runExecutionId, publisher);
}

export function unregisterRunPublisher(runExecutionId: string): void {
  publishers.delete(runExecutionId);
}

export function getRunPublisher(runExecutionId: string | undefined): RunPublisher | undefined {
  return runExecutionId ? publishers.get(runExecutionId) : undefined;
}
