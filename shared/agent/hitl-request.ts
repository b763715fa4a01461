import type { ApprovalPayload } from "../actions/approval-payload.ts";
import type { CostPreviewPayload } from "../actions/cost-preview.ts";
import type { PlanPreviewPayload } from "../actions/plan-preview.ts";
import type { SerializedContext } from "./error-notification.ts";

export type HITLRequestType =
  "approval" | "input" | "selection" | "confirmation" | "cost-preview" | "plan-preview";

export type HITLRequestStatus = "pending" | "responded" | "expired" | "cancelled";

type Details = Readonly<Record<string, unknown>>;

/** A question to a person. Its times are milliseconds since the epoch. */
export interface HITLRequest {
  readonly id: string;
  /** The job that asks, or the single invocation of an action. */
  readonly executionId: string;
  readonly type: HITLRequestType;
  readonly requestedBy: SerializedContext;
  /** Nobody else's answer counts. */
  readonly respondTo: SerializedContext;
  readonly title: string;
  readonly description?: string;
  readonly status: HITLRequestStatus;
  readonly approvalData?: ApprovalPayload;
  /** With a `label`; for a secret `inputType` is "password". */
  readonly inputData?: Details;
  /** With `options`, and `multiple` where more than one may be chosen. */
  readonly selectionData?: Details;
  readonly confirmationData?: Details;
  readonly costPreviewData?: CostPreviewPayload;
  readonly planPreviewData?: PlanPreviewPayload;
  readonly createdAt: number;
  readonly expiresAt?: number;
  readonly respondedAt?: number;
  /**
   * For an action, `actionId`, the `vaultId` where it would work and, where it belongs to a run, `runExecutionId`.
   * `threadId` names the conversation in which somebody asks.
   * `isFromOutside` where a program outside asks: it asks each time, and "always" can't be its answer.
   */
  readonly metadata?: Details;
}

export interface HITLResponse {
  readonly requestId: string;
  readonly executionId: string;
  readonly respondedAt: number;
  readonly respondedBy: SerializedContext;
  readonly accepted: boolean;
  readonly data?: Details;
  readonly comment?: string;
}

/** The newest questions that wait for somebody. */
export interface PendingHITLRequests {
  readonly requests: readonly HITLRequest[];
  readonly total: number;
  readonly hasMore: boolean;
  readonly offset: number;
  readonly limit: number;
}
