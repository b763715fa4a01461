import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import type { ReceiptActorType } from "./invocation-receipt.ts";

export type RunStatus =
  | "completed"
  | "completed-with-fallback"
  | "awaiting-approval"
  | "awaiting-input"
  | "failed-transient"
  | "failed-permanent"
  | "timed-out"
  | "cancelled"
  | "budget-exceeded"
  | "escalated";

/** One action of a run, or one that belongs to no run. */
export interface StepReceipt {
  /** Its position in the run. */
  readonly stepIndex: number;
  /** "model.respond" for an answer without an action. */
  readonly actionId: string;
  readonly actorId: string;
  /** What a program outside calls itself. */
  readonly callerName?: string;
  readonly inputs?: unknown;
  readonly outputs?: unknown;
  /** In US dollars. */
  readonly cost: number;
  readonly durationMs: number;
  readonly commitStatus: "committed" | "rolled_back";
  readonly gate?: string;
  readonly errorType?: string;
  readonly surface?: ActionSurface;
  readonly vaultId?: string;
  readonly invocationId?: string;
  readonly runExecutionId?: string;
  readonly policyDecisions?: unknown;
  readonly hitlOutcome?: unknown;
  readonly costPreviewOutcome?: unknown;
  readonly startedAt?: number;
  readonly completedAt?: number;
  readonly byteCount?: number;
  readonly contentHashPrefix?: string;
  readonly targetPath?: string;
  readonly staleContent?: boolean;
}

export interface RunChange {
  readonly actionId: string;
  readonly blockIds?: readonly number[];
}

/** What one run did: the outcome of record. Times are in epoch milliseconds, costs in US dollars. */
export interface RunRecord {
  readonly runId: string;
  readonly actor: { readonly id: string; readonly type: ReceiptActorType };
  readonly surface: ActionSurface | null;
  readonly vaultId: string;
  readonly status: RunStatus;
  readonly cost: number;
  readonly duration: number;
  /** Of the run's own steps, each of which can give several receipts. */
  readonly stepCount: number;
  readonly startedAt: number;
  readonly completedAt: number | null;
  readonly steps: readonly StepReceipt[];
  readonly inputs?: unknown;
  readonly changes?: readonly RunChange[];
  readonly compensated?: { readonly outcome: string; readonly compensatedStepIds: readonly string[] };
  readonly qualityScore?: number;
  readonly qualityGrade?: string;
  readonly trajectoryMatch?: boolean;
  readonly evalSpecId?: string;
  readonly agentVersion?: string;
  readonly promptVersion?: string;
  readonly toolsetVersion?: string;
  readonly releaseSha?: string;
  // These go with the event that tells of the record, and are not stored.
  readonly runMode?: string;
  readonly threadId?: string | undefined;
}
