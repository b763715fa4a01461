import type { HITLRequest } from "../../../../../shared/agent/hitl-request.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { HITLApprovalPayloadSchema } from "./approval-payload-schema.ts";
import { PlanPreviewPayloadSchema } from "./plan-preview-payload-schema.ts";
import { reportInvalidCard } from "./report-invalid-card.ts";

const LOST_CARD = "An approval payload for this request could not be loaded — declining is the safe default.";

/** What may be shown of stored requests. Nobody is asked to allow a plan that can't be read. */
export function sanitizePendingHITLRequests(
  requests: readonly HITLRequest[],
  logger: Pick<NamedLogger, "warn">,
): HITLRequest[] {
  return requests.flatMap((request) => sanitize(request, logger) ?? []);
}

function sanitize(request: HITLRequest, logger: Pick<NamedLogger, "warn">): HITLRequest | undefined {
  const { id: requestId, planPreviewData, approvalData, title, requestedBy, metadata } = request;
  const plan = planPreviewData && PlanPreviewPayloadSchema.safeParse(planPreviewData);
  if (plan?.error) {
    logger.warn("HITL get-pending: dropping request with invalid planPreviewData", {
      requestId,
      issues: plan.error.issues.map(({ message }) => message),
    });
    return undefined;
  }
  const card = approvalData && HITLApprovalPayloadSchema.safeParse(approvalData);
  if (!card?.error) return request;
  logger.warn("HITL get-pending: replacing invalid approvalData with synthetic placeholder", {
    requestId,
    requesterActorId: requestedBy.actorId,
    requesterActorType: requestedBy.actorType,
    issues: card.error.issues.map(({ message }) => message),
  });
  reportInvalidCard(metadata, card.error, {
    source: "pending_sanitizer_recovery",
    idempotencyKey: requestId,
  });
  return {
    ...request,
    approvalData: { action: title || "Action requires approval", description: LOST_CARD },
  };
}
