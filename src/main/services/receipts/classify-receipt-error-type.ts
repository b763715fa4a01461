import type { ActionFailureResult, PolicyGate } from "../action-registry/action-result.ts";

export type ReceiptErrorType =
  | "hitl-timeout"
  | "hitl-no-modal"
  | "hitl-denied"
  | "cost-preview-denied"
  | "provider-error"
  | `policy-denied-${PolicyGate | "unknown"}`;

/** Of calls that somebody or a rule did not allow: nothing has failed there. */
export const NOT_ALLOWED: readonly string[] = [
  "hitl-denied",
  "hitl-timeout",
  "hitl-no-modal",
  "cost-preview-denied",
  "policy-denied-surface",
  "policy-denied-tier",
  "policy-denied-hitl",
  "policy-denied-vault-scope",
] satisfies ReceiptErrorType[];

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
