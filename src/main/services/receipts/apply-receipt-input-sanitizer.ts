import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import type { ActionResult } from "../action-registry/action-result.ts";
import { quietly } from "../action-registry/quietly.ts";
import { redactToolCallContent } from "../event-store/redact-tool-call-content.ts";

interface SanitizedInput {
  readonly inputs: unknown;
  readonly result: Pick<ActionResult, "success">;
  readonly action?: Pick<ActionDefinition, "id" | "sanitizeInputForReceipt">;
  readonly logger: NamedLogger;
  readonly invocationId: string;
}

/** The input as its receipt may hold it. */
export function applyReceiptInputSanitizer(input: SanitizedInput): unknown {
  const { inputs, result, action, logger, invocationId } = input;
  if (!action?.sanitizeInputForReceipt) {
    return redactToolCallContent({ toolName: action?.id, args: inputs }).args;
  }
  try {
    return action.sanitizeInputForReceipt(inputs);
  } catch (error) {
    const attributes = { actionId: action.id, invocationId, error: messageOf(error) };
    // Input that its schema refused need not have the form that the sanitizer expects.
    if (result.success) {
      quietly(() => logger.warn("sanitizeInputForReceipt threw; its receipt has no input", attributes));
    }
    return { redacted: true };
  }
}
