import type { NotificationOptions as ShellNotificationOptions } from "../../../shell/api/shell.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface NotificationOptions extends Omit<ShellNotificationOptions, "onFailed"> {
  /** Milliseconds after which the notification disappears. */
  readonly timeout?: number;
}

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.notification");

export async function showNotification({ timeout, ...options }: NotificationOptions): Promise<void> {
  try {
    const { notifications } = getPlatformShell();
    if (!notifications.isSupported()) {
      logger.warn("System notifications are not supported");
      return;
    }
    const { title } = options;
    const onFailed = (error: Error) => logger.warn("System notification failed", { title, error });
    const notification = notifications.notify({ ...options, onFailed });
    if (timeout) setTimeout(() => notification.close(), timeout).unref();
  } catch (error) {
    logger.error("Failed to show notification", { error });
  }
}
