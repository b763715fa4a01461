import type { PolicyTrace } from "../action-registry/action-result.ts";
import type { InvocationReceipt } from "./invocation-receipt.ts";

/** An approved or refused plan stays in the trace alone. */
export function toApprovalOutcomeFields(
  policyTrace: PolicyTrace | undefined,
): Pick<InvocationReceipt, "hitlOutcome" | "costPreviewOutcome"> {
  if (policyTrace?.gate === "hitl") return { hitlOutcome: { ...policyTrace.resolution } };
  if (policyTrace?.gate === "cost-preview") return { costPreviewOutcome: { ...policyTrace.resolution } };
  return {};
}
