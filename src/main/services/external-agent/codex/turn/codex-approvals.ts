/*
 * Supplies what approval events are made of: references that tie a request to its resolution, and
 * the fields that describe an outcome. Take the references once per request and use them for both
 * events: without an id from the program each call makes up a new one.
 */
import { randomUUID } from "node:crypto";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { RuntimeApprovalResult } from "../../launch/external-runtime-approval-bridge.ts";
import type { CodexServerRequest } from "../client/codex-app-server-client.ts";

/** What tells the events of one approval from those of others. */
export interface ApprovalRefs {
  readonly approvalId: string;
  readonly approvalKind: string;
  readonly vendorItemId?: string;
  readonly vendorTurnId?: string;
}

export function approvalRefsForServerRequest({ method, params }: CodexServerRequest): ApprovalRefs {
  const { itemId, item, requestId, turnId } = isRecord(params) ? params : {};
  // The first non-empty text wins: an itemId of "" and an item.id of "a" give "a".
  const vendorItemId = [itemId, isRecord(item) ? item.id : undefined, requestId].find(isFilledText);
  return {
    approvalId: vendorItemId ?? `approval-${randomUUID()}`,
    approvalKind: method,
    ...(vendorItemId !== undefined && { vendorItemId }),
    ...(isFilledText(turnId) && { vendorTurnId: turnId }),
  };
}

export function mapApprovalResolution(outcome: RuntimeApprovalResult): PlainRecord {
  // False when there is no reason, and spreading false adds no field.
  const reason = "reason" in outcome && outcome.reason !== undefined && { reason: outcome.reason };
  switch (outcome.status) {
    case "approved":
      return { status: "approved", decision: "approve" };
    case "rejected":
      return { status: "denied", decision: "deny", ...reason };
    case "timed-out":
      return { status: "timed_out", decision: "timed-out", timeoutMs: outcome.timeoutMs };
    case "cancelled":
      return { status: "cancelled", decision: "cancelled", ...reason };
  }
}

export const isFilledText = (value: unknown): value is string => typeof value === "string" && value !== "";
