import {
  ErrorCategory,
  type ErrorNotification,
  ErrorNotificationType,
  ErrorSeverity,
} from "./error-notification.ts";

type Rated = { readonly [Field in "type" | "severity" | "category"]?: ErrorNotification[Field] | undefined };

/** Whether a failure is shown in its conversation. The assistant handles the others by itself. */
export function isUserVisibleNotification({ type, severity, category }: Rated): boolean {
  return (
    type === ErrorNotificationType.ACTIONABLE ||
    severity === ErrorSeverity.FATAL ||
    category === ErrorCategory.PROVIDER ||
    category === ErrorCategory.AUTH
  );
}
