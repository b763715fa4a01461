import type { ApprovalPayload } from "../../../../shared/actions/approval-payload.ts";
import type { CostPreviewPayload } from "../../../../shared/actions/cost-preview.ts";
import type { PlanPreviewPayload } from "../../../../shared/actions/plan-preview.ts";

export interface HITLApprovalRequest {
  readonly actionId: string;
  readonly actionName: string;
  readonly actionDescription: string;
  readonly input: unknown;
  readonly actorId: string;
  readonly actorType: string;
  /** The program outside that acts in the user's name, as it calls itself. */
  readonly callerName?: string | undefined;
  /** Whether a program outside asks. What its agent may do for good doesn't hold for it. */
  readonly isFromOutside?: boolean;
  /** Where the action would work. */
  readonly vaultId?: string;
  /** Names the invocation that waits. */
  readonly executionId: string;
  readonly planPreviewData?: PlanPreviewPayload;
  readonly costPreviewData?: CostPreviewPayload;
  readonly approvalData?: ApprovalPayload;
  /** The agent run that the invocation belongs to. */
  readonly runExecutionId?: string | undefined;
  /** For an answer of a program outside, whose run is no job: its conversation. */
  readonly threadId?: string | undefined;
  /** Aborts when nobody waits for the answer any more: the question is to be withdrawn. */
  readonly abortSignal?: AbortSignal;
}

export type HITLApprovalResponse =
  | { readonly status: "approved" }
  | { readonly status: "rejected"; readonly reason?: string }
  | { readonly status: "timed-out"; readonly timeoutMs: number };

/** The way to a person who can answer. */
export interface HITLAdapter {
  requestApproval(request: HITLApprovalRequest): Promise<HITLApprovalResponse>;
}
