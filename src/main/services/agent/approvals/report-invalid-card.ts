import type { z } from "zod";
import {
  type ApprovalPayloadCallbackError,
  recordApprovalPayloadCallbackError,
} from "../../action-registry/record-approval-payload-callback-error.ts";

type Report = Pick<ApprovalPayloadCallbackError, "source" | "idempotencyKey">;

/** Counts an approval card that could not be shown. */
export function reportInvalidCard(
  metadata: Readonly<Record<string, unknown>> | undefined,
  { issues }: z.ZodError,
  report: Report,
): void {
  const isTooLarge = issues.some(({ code, path }) => code === "custom" && path[0] === "inputSummary");
  const actionId = metadata?.actionId;
  recordApprovalPayloadCallbackError({
    ...report,
    actionId: typeof actionId === "string" && actionId !== "" ? actionId : "<unknown>",
    reason: isTooLarge ? "size_cap_exceeded" : "invalid_schema",
  });
}
