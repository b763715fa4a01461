/*
 * Carries the refusal of a fork's summary as an error, with a code that callers can branch on
 * instead of reading the message.
 */
import type { ForkRefusal } from "../../../../../../../shared/agent/agent-threads.ts";
import {
  type ErrorDetails,
  SubSystemError,
} from "../../../../../interfaces/SubSystem/base/sub-system-error.ts";

/** What a summary would cost was not allowed. */
export class ForkSummarizationGateError extends SubSystemError {
  readonly code: ForkRefusal;

  constructor(code: ForkRefusal, message: string, details?: ErrorDetails) {
    super(message, "AgentSubSystem", details);
    this.code = code;
  }
}
