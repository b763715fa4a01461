import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { HITLAdapter, HITLApprovalRequest, HITLApprovalResponse } from "./hitl-adapter.ts";
import { quietly } from "./quietly.ts";

/** A timed-out answer that gives a reason tells of a broken way to the person. */
export type HITLApprovalResult =
  | { readonly status: "approved" }
  | { readonly status: "rejected"; readonly reason?: string }
  | { readonly status: "timed-out"; readonly timeoutMs: number; readonly reason?: string };

const CANCELLED: HITLApprovalResponse = { status: "rejected", reason: "cancelled" };
const STATUSES: readonly unknown[] = ["approved", "rejected", "timed-out"];

/** Waits for a person's answer as long as the caller wants it. An answer after that changes nothing. */
export async function askPerson(
  adapter: HITLAdapter,
  request: HITLApprovalRequest,
  logger: NamedLogger,
): Promise<HITLApprovalResult> {
  const { abortSignal, actionId, executionId } = request;
  if (abortSignal?.aborted) return CANCELLED;
  const { promise: cancellation, resolve } = Promise.withResolvers<HITLApprovalResponse>();
  const cancel = () => resolve(CANCELLED);
  abortSignal?.addEventListener("abort", cancel);
  try {
    const response = await Promise.race([cancellation, adapter.requestApproval(request)]);
    if (STATUSES.includes(response?.status)) return response;
    throw new Error(`Unexpected HITLApprovalResponse: ${JSON.stringify(response)}`);
  } catch (error) {
    const reason = messageOf(error);
    quietly(() =>
      logger.error(`HITL adapter failed for action '${actionId}'`, { executionId, error: reason }),
    );
    return { status: "timed-out", timeoutMs: 0, reason };
  } finally {
    abortSignal?.removeEventListener("abort", cancel);
  }
}
