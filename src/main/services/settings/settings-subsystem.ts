import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import {
  type FlagsChangedMessage,
  SettingsEventType,
  SettingsIpcChannel,
  SettingsRendererChannel,
} from "../../../../shared/channels/settings.ts";
import { DEFAULT_FEATURE_FLAGS } from "../../../../shared/settings/feature-flags.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import type { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { SubSystemBaseClass } from "../../interfaces/SubSystem/base/subsystem-base-class.ts";
import { messageOf } from "../../libs/message-of.ts";
import { showDestructiveActionDialog } from "../platform-capabilities/show-destructive-action-dialog.ts";
import { SystemCapabilities } from "../platform-capabilities/system-capabilities.ts";
import { getFlagCache } from "./flag-cache.ts";
import { settingsChannelConfig } from "./settings-channel-config.ts";

/** The window's way to a user's settings and feature flags, and to what the system permits. */
export class SettingsSubsystem extends SubSystemBaseClass<typeof settingsChannelConfig> {
  readonly #storage: SettingsStorage;

  constructor(eventBus: CentralEventBus, storage: SettingsStorage) {
    super(eventBus, { subsystemName: "settings-subsystem", channelConfig: settingsChannelConfig });
    this.#storage = storage;
  }

  getStorage(): SettingsStorage {
    return this.#storage;
  }

  override async initialize(): Promise<void> {
    await super.initialize();
    this.#answerUserRequests();
    this.#answerPlatformRequests();
    this.#answerInitialFlags();
    this.publish(SettingsEventType.SERVICE_INITIALIZED, { timestamp: Date.now() });
  }

  #answerUserRequests(): void {
    this.onIpcEvent(SettingsIpcChannel.GET_USER_SETTINGS, ({ userId }) =>
      this.#orElse({ settings: null }, "Failed to get user settings", async () => ({
        settings: (await this.#storage.getUserSettings(userId)) ?? null,
      })),
    );
    this.onIpcEvent(SettingsIpcChannel.UPDATE_USER_SETTINGS, ({ userId, featureFlags, preferences }) =>
      this.#orElse({ success: false }, "Failed to update user settings", async () => ({
        success: true,
        settings: await this.#storage.updateUserSettings(userId, { featureFlags, preferences }),
      })),
    );
    this.onIpcEvent(SettingsIpcChannel.GET_FEATURE_FLAGS, ({ userId }) =>
      this.#orElse({ flags: DEFAULT_FEATURE_FLAGS }, "Failed to get feature flags", async () => ({
        flags: (await this.#storage.getUserSettings(userId))?.featureFlags ?? DEFAULT_FEATURE_FLAGS,
      })),
    );
    this.onIpcEvent(SettingsIpcChannel.SET_FEATURE_FLAG, ({ userId, flag, value }) =>
      this.#orElse(
        { success: false, flags: DEFAULT_FEATURE_FLAGS },
        "Failed to set feature flag",
        async () => {
          const { featureFlags: flags } = await this.#storage.setFeatureFlag(userId, flag, value);
          getFlagCache().update(userId, flags);
          this.publish(SettingsEventType.FLAGS_CHANGED, {
            userId,
            flags,
            changedFlag: flag,
            timestamp: Date.now(),
          });
          this.#tellWindows({ userId, flags });
          return { success: true, flags };
        },
      ),
    );
  }

  #answerPlatformRequests(): void {
    this.onIpcEvent(SettingsIpcChannel.GET_CAPABILITIES, () => SystemCapabilities.getCapabilities());
    this.onIpcEvent(SettingsIpcChannel.CHECK_FULL_DISK_ACCESS, () =>
      SystemCapabilities.checkFullDiskAccess(),
    );
    this.onIpcEvent(SettingsIpcChannel.OPEN_FDA_SETTINGS, () =>
      this.#orElse({ success: false }, "Failed to open FDA settings", async () => {
        await SystemCapabilities.openFullDiskAccessSettings();
        return { success: true };
      }),
    );
    this.onIpcEvent(SettingsIpcChannel.SHOW_DESTRUCTIVE_DIALOG, async (request) => {
      const { confirmed, timestamp } = await showDestructiveActionDialog(request);
      return { confirmed, timestamp: timestamp.getTime() };
    });
  }

  // The page waits for this answer before it renders, so it comes from memory. It outlives the subsystem.
  #answerInitialFlags(): void {
    getPlatformShell().requests.on(BridgeChannel.INITIAL_FLAGS, (event) => {
      event.returnValue = getFlagCache().getInitialFlags();
    });
  }

  #tellWindows(message: FlagsChangedMessage): void {
    for (const window of getPlatformShell().windows.all()) {
      if (window.isDestroyed()) continue;
      try {
        window.page.send(SettingsRendererChannel.FLAGS_CHANGED, message);
      } catch (error) {
        this.logger.warn("A window could not be told of changed feature flags", {
          windowId: window.id,
          error,
        });
      }
    }
  }

  async #orElse<Answer, Fallback>(
    fallback: Fallback,
    failure: string,
    work: () => Promise<Answer>,
  ): Promise<Answer | Fallback> {
    try {
      return await work();
    } catch (error) {
      this.#publishError(failure, error);
      return fallback;
    }
  }

  #publishError(message: string, error: unknown): void {
    this.logger.error(message, { error });
    this.publish(SettingsEventType.SERVICE_ERROR, {
      error: message,
      context: { originalError: messageOf(error) },
      timestamp: Date.now(),
    });
  }
}
