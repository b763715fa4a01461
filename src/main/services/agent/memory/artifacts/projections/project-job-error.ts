/*
 * Turns a failed job into an error artifact after the answer of its execution, provided its
 * notification is meant for users. The notification decides severity, title and which actions are
 * offered, and the job supplies ids, times and a fallback message. Retry and settings appear only
 * on request of the notification, while dismiss is part of each error.
 */
import type { ErrorNotification } from "../../../../../../../shared/agent/error-notification.ts";
import { isUserVisibleNotification } from "../../../../../../../shared/agent/is-user-visible-notification.ts";
import type {
  ThreadArtifact,
  ThreadArtifactAction,
} from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf } from "../../../../../../../shared/values.ts";
import type { FailedJob } from "../../../jobs/run-artifacts.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";
import { toIsoTime } from "../to-iso-time.ts";

/**
 * Any field may be missing, so each reader below has to supply its own fallback.
 */
type Notification = Partial<ErrorNotification>;

/** Nothing for a failure that users needn't know of. */
export function projectJobError(job: FailedJob): ThreadArtifact | undefined {
  const { id, threadId, executionId, notification, message, updatedAt, completedAt } = job;
  // A job without a notification stays silent, even if it has a message of its own.
  if (!notification || !isUserVisibleNotification(notification)) return undefined;
  const severity = toArtifactSeverity(notification.severity);
  // The notification's wording goes before the raw message of the job, and the fixed sentence
  // covers a failure that has neither.
  const summary = filledTextOf(notification.message) ?? filledTextOf(message) ?? "Agent execution failed.";
  // Optional chaining covers absent technical details. An undefined code is left out of the
  // details below, whereas a missing category or type is shown as null.
  const code = notification.technicalDetails?.code;
  return {
    id: `error:${id}`,
    threadId,
    kind: "error",
    severity,
    status: "failed",
    title: filledTextOf(notification.title) ?? "Agent error",
    summary: truncateSummary(summary),
    occurredAt: toIsoTime(completedAt ?? updatedAt),
    updatedAt: toIsoTime(updatedAt),
    anchor: { type: "execution", position: "execution-after-assistant", executionId },
    source: { kind: "job", id, executionId, activityRef: executionId },
    actions: errorArtifactActions(notification, executionId),
    details: {
      category: filledTextOf(notification.category) ?? null,
      type: filledTextOf(notification.type) ?? null,
      ...(code !== undefined && { code }),
    },
    display: {
      priority: severity === "critical" || severity === "error" ? "high" : "normal",
      defaultExpanded: false,
      dismissible: true,
    },
  };
}

/**
 * Artifacts call the worst level "critical" where notifications say "fatal". Error and warning
 * pass unchanged, and anything else, a missing severity included, becomes "info".
 */
function toArtifactSeverity(severity: Notification["severity"]): ThreadArtifact["severity"] {
  if (severity === "fatal") return "critical";
  return severity === "error" || severity === "warning" ? severity : "info";
}

function errorArtifactActions(
  { retryable, requiresConfigChange }: Notification,
  executionId: string,
): ThreadArtifactAction[] {
  // The actions share one payload, and the execution id also prefixes their ids, so "job-1" gives
  // "job-1:retry" and "job-1:dismiss".
  const payload = { executionId };
  const retry: ThreadArtifactAction = {
    id: `${executionId}:retry`,
    kind: "retry",
    label: "Retry",
    variant: "primary",
    payload,
  };
  const configure = { id: `${executionId}:settings`, kind: "open_settings", label: "Open settings", payload };
  const dismiss: ThreadArtifactAction = {
    id: `${executionId}:dismiss`,
    kind: "dismiss",
    label: "Dismiss",
    variant: "ghost",
    payload,
  };
  // The order is the order of display in the list: retry, settings, dismiss. Comparing with true
  // means that a missing flag offers nothing.
  return [
    ...(retryable === true ? [retry] : []),
    ...(requiresConfigChange === true ? [configure] : []),
    dismiss,
  ];
}
