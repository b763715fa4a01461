import {
  type ErrorRecoveryAction,
  ErrorRecoveryActionType,
} from "../../../../../shared/agent/error-notification.ts";
import { isNoOutputGeneratedError } from "./no-output-failure.ts";

export interface FailedJob {
  /** How many of its failures were followed by another attempt. */
  readonly retryCount: number;
  readonly maxRetries: number;
}

/** What the user can do about a failed job, in the order in which it is offered. */
export function buildRecoveryActions(
  { retryCount, maxRetries }: FailedJob,
  thrown: unknown,
  willRetry: boolean,
): ErrorRecoveryAction[] {
  const actions: ErrorRecoveryAction[] = [];
  if (willRetry) {
    actions.push({
      id: "retry",
      label: "Retry Automatically",
      description: `Will retry automatically (attempt ${retryCount + 1}/${maxRetries})`,
      type: ErrorRecoveryActionType.RETRY,
      primary: true,
    });
  }
  if (isNoOutputGeneratedError(thrown)) {
    actions.push({
      id: "configure-model-or-provider",
      label: "Change Model or Provider Settings",
      description: "Open the model selector or provider settings, then retry the request.",
      type: ErrorRecoveryActionType.CONFIGURE,
      primary: !willRetry,
    });
  }
  return [
    ...actions,
    { id: "cancel", label: "Cancel Execution", type: ErrorRecoveryActionType.CANCEL },
    { id: "dismiss", label: "Dismiss", type: ErrorRecoveryActionType.DISMISS },
  ];
}
