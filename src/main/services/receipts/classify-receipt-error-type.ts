import type { ActionFailureResult, PolicyGate } from "../action-registry/action-result.ts";

export type ReceiptErrorType =
  | "hitl-timeout"
  | "hitl-no-modal"
  | "hitl-denied"
  | "cost-preview-denied"
  | "provider-error"
  | `policy-denied-${PolicyGate | "unknown"}`;

export function classifyReceiptErrorType({
  error,
  gate,
}: Pick<ActionFailureResult, "error" | "gate">): ReceiptErrorType {
  if (error.type === "hitl-timeout") return "hitl-timeout";
  if (error.type === "hitl-rejected") {
    if (error.reason === "HITL adapter not configured") return "hitl-no-modal";
    return gate === "cost-preview" ? "cost-preview-denied" : "hitl-denied";
  }
  const hasRun = gate === undefined || gate === "execution";
  return error.type === "execution" && hasRun ? "provider-error" : `policy-denied-${gate ?? "unknown"}`;
}
