import type { LogAttributes } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionError, ActionIssue, PolicyGate, PolicyTrace } from "./action-result.ts";
import { ImpossibleCallError } from "./impossible-call-error.ts";
import type { DecisionReason, PolicyDecision } from "./policy-decision.ts";

/** Why an invocation ends without a result, and what is recorded about it. */
export interface Refusal {
  readonly error: ActionError;
  readonly gate?: PolicyGate;
  readonly reason: DecisionReason;
  /** "deny" unless a person was asked. */
  readonly decision?: PolicyDecision;
  readonly policyTrace?: PolicyTrace;
  readonly log?: {
    readonly level: "info" | "warn" | "error";
    readonly message: string;
    readonly attributes: LogAttributes;
  };
}

/** Something that ought to decide or to work has thrown. What can't be done anyway is told in its own words alone. */
export function refuseBrokenStep(thrown: unknown, gate: PolicyGate, message: string): Refusal {
  const cause = toError(thrown);
  const told = cause instanceof ImpossibleCallError ? cause.message : `${message}: ${cause.message}`;
  return {
    error: { type: "execution", message: told, cause },
    gate,
    reason: { kind: "execution-error", details: { cause: cause.message } },
  };
}

export function refuseInvalidInput(actionId: string, issues: readonly ActionIssue[]): Refusal {
  const problems = issues.map(({ path, message }) =>
    [path.map(String).join("."), message].filter(Boolean).join(": "),
  );
  const message = `Invalid input for action '${actionId}': ${problems.join("; ")}`;
  return {
    error: { type: "validation", message, issues },
    gate: "validation",
    reason: { kind: "validation-failed", details: { location: "input", issueCount: issues.length } },
  };
}

export function refuseInvalidOutput(
  actionId: string,
  executionId: string,
  issues: readonly ActionIssue[],
): Refusal {
  return {
    error: { type: "output-validation", message: `Action '${actionId}' returned invalid output`, issues },
    gate: "output-validation",
    reason: { kind: "validation-failed", details: { location: "output", issueCount: issues.length } },
    log: {
      level: "error",
      message: `Action output validation failed: ${actionId}`,
      attributes: { executionId, issues },
    },
  };
}

function toError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(messageOf(thrown));
}
