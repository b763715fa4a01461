import type { FeatureFlags } from "../settings/feature-flags.ts";

/** What the window asks about a user's settings and about what the system permits. */
export const SettingsIpcChannel = {
  GET_USER_SETTINGS: "settings:get-user-settings",
  UPDATE_USER_SETTINGS: "settings:update-user-settings",
  GET_FEATURE_FLAGS: "settings:get-feature-flags",
  SET_FEATURE_FLAG: "settings:set-feature-flag",
  GET_CAPABILITIES: "settings:get-capabilities",
  CHECK_FULL_DISK_ACCESS: "settings:check-full-disk-access",
  OPEN_FDA_SETTINGS: "settings:open-fda-settings",
  SHOW_DESTRUCTIVE_DIALOG: "settings:show-destructive-dialog",
} as const;

/** The settings' events on the bus. */
export const SettingsEventType = {
  SERVICE_INITIALIZED: "settings:service-initialized",
  FLAGS_CHANGED: "settings:flags-changed",
  SERVICE_ERROR: "settings:service-error",
} as const;

export const SettingsRendererChannel = {
  /** Sent to every open window; carries a `FlagsChangedMessage`. */
  FLAGS_CHANGED: "settings:flags-changed",
} as const;

export interface FlagsChangedMessage {
  readonly userId: string;
  readonly flags: FeatureFlags;
}
