import { SettingsLegacyRendererChannel } from "../../../../shared/channels/settings-legacy.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";

interface SettingNotification {
  readonly key: string;
  readonly value: unknown;
}

const MAX_PENDING_NOTIFICATIONS = 50;

/** Tells the window which settings have changed, as soon as there is a window. */
export class WindowNotifications {
  readonly #findWindow: () => ShellWindow | undefined;
  readonly #logger: NamedLogger;
  readonly #pendingNotifications: SettingNotification[] = [];
  #isRendererReady = false;

  constructor(findWindow: () => ShellWindow | undefined, logger: NamedLogger) {
    this.#findWindow = findWindow;
    this.#logger = logger;
  }

  setRendererReady(): void {
    this.#isRendererReady = true;
    this.#flush();
  }

  queueOrSend(key: string, value: unknown): void {
    const window = this.#findLiveWindow();
    if (this.#isRendererReady && !window) {
      this.#isRendererReady = false;
      this.#logger.info("Renderer window destroyed, resetting readiness");
    }
    if (!this.#isRendererReady && window && this.#pendingNotifications.length > 0) this.setRendererReady();
    const notification = { key, value };
    if (!this.#isRendererReady || !window) {
      this.#queue(notification);
      return;
    }
    try {
      send(window, notification);
    } catch (error) {
      this.#isRendererReady = false;
      this.#queue(notification);
      this.#logger.warn("Failed to send terminal notification, renderer marked not ready", {
        key,
        error: messageOf(error),
      });
    }
  }

  #queue(notification: SettingNotification): void {
    this.#pendingNotifications.push(notification);
    const { length } = this.#pendingNotifications;
    if (length > MAX_PENDING_NOTIFICATIONS) {
      this.#logger.warn("Terminal notification queue exceeded max size", { length });
    }
  }

  #flush(): void {
    const window = this.#findLiveWindow();
    if (!window) {
      this.#logger.warn("Cannot flush terminal notifications: window not available");
      return;
    }
    const notifications = this.#pendingNotifications.splice(0);
    for (const notification of notifications) {
      try {
        send(window, notification);
      } catch (error) {
        const details = { key: notification.key, error: messageOf(error) };
        this.#logger.warn("Failed to flush terminal notification", details);
      }
    }
    if (notifications.length > 0) {
      this.#logger.info("Flushed pending terminal notifications", { count: notifications.length });
    }
  }

  #findLiveWindow(): ShellWindow | undefined {
    const window = this.#findWindow();
    return window?.isDestroyed() ? undefined : window;
  }
}

const send = ({ page }: ShellWindow, notification: SettingNotification): void =>
  page.send(SettingsLegacyRendererChannel.SETTINGS_UPDATED, notification);
