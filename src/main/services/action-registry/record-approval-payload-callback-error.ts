import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

const METRIC = "kestrune.action-registry.approval_payload_callback_error";
const MAX_REMEMBERED_KEYS = 1024;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.hitl.approval-payload-telemetry");
const counts = new Map<string, number>();
const rememberedKeys = new Set<string>();

export interface ApprovalPayloadCallbackError {
  readonly actionId: string;
  readonly reason: "thrown" | "invalid_schema" | "size_cap_exceeded";
  readonly source: "callback" | "create_request_validation" | "pending_sanitizer_recovery";
  /** What is reported again under the same key counts once. */
  readonly idempotencyKey?: string;
}

/** Counts approval cards that could not be shown as their action wanted them. */
export function recordApprovalPayloadCallbackError(error: ApprovalPayloadCallbackError): void {
  const { actionId, reason, source, idempotencyKey } = error;
  if (idempotencyKey && !isNew([source, actionId, reason, idempotencyKey].join("\0"))) return;
  const key = [actionId, reason, source].join("\0");
  const count = (counts.get(key) ?? 0) + 1;
  counts.set(key, count);
  logger.info("Approval payload callback error recorded", {
    metric: METRIC,
    metricName: METRIC,
    value: 1,
    count,
    actionId,
    reason,
    source,
  });
}

function isNew(key: string): boolean {
  if (rememberedKeys.has(key)) return false;
  rememberedKeys.add(key);
  if (rememberedKeys.size > MAX_REMEMBERED_KEYS) {
    const [oldest = key] = rememberedKeys;
    rememberedKeys.delete(oldest);
  }
  return true;
}
