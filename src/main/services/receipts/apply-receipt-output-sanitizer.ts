import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import type { ActionResult } from "../action-registry/action-result.ts";
import { quietly } from "../action-registry/quietly.ts";

interface SanitizedOutput {
  readonly result: ActionResult;
  readonly action?: Pick<ActionDefinition, "sanitizeOutputForReceipt">;
  readonly logger: NamedLogger;
  readonly actionId: string;
  readonly invocationId: string;
  /** What the log says when the sanitizer fails. */
  readonly complaint?: string;
}

const COMPLAINT = "finalize: sanitizeOutputForReceipt threw; persisting redacted fallback output";

/** The result as its receipt may hold it. The caller gets the untouched one. */
export function applyReceiptOutputSanitizer(output: SanitizedOutput): ActionResult {
  const { result, action, logger, actionId, invocationId, complaint = COMPLAINT } = output;
  if (!result.success || !action?.sanitizeOutputForReceipt) return result;
  try {
    return { ...result, data: action.sanitizeOutputForReceipt(result.data) };
  } catch (thrown) {
    const error = messageOf(thrown);
    quietly(() => logger.warn(complaint, { actionId, invocationId, error }));
    return { ...result, data: { redacted: true, actionId } };
  }
}
