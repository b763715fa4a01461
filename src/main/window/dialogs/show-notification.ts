/*
 * Raises system notifications and can take them back after a time. Failures are logged and never
 * thrown: openNotification answers them with undefined, and showNotification drops the handle
 * altogether.
 */
import type { NotificationOptions as ShellNotificationOptions } from "../../../shell/api/shell.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface NotificationOptions extends Omit<ShellNotificationOptions, "onFailed"> {
  /** Milliseconds after which the notification disappears. */
  readonly timeout?: number;
}

export interface ShownNotification {
  close(): void;
}

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.notification");

/**
 * Resolves without waiting for the notification to appear or disappear.
 */
export async function showNotification(options: NotificationOptions): Promise<void> {
  openNotification(options);
}

/** For whoever may take it back. Nothing where the system shows none. */
export function openNotification({
  timeout,
  ...options
}: NotificationOptions): ShownNotification | undefined {
  try {
    const { notifications } = getPlatformShell();
    if (!notifications.isSupported()) {
      logger.warn("System notifications are not supported");
      return undefined;
    }
    const { title } = options;
    // A failure reported through this callback isn't thrown, so the catch below wouldn't see it.
    const onFailed = (error: Error) => logger.warn("System notification failed", { title, error });
    const notification = notifications.notify({ ...options, onFailed });
    // Without a timeout, or with 0, nothing closes it from here. unref keeps a waiting timer from
    // holding the process open.
    if (timeout) setTimeout(() => notification.close(), timeout).unref();
    return notification;
  } catch (error) {
    logger.error("Failed to show notification", { error });
    return undefined;
  }
}
