import { z } from "zod";
import { SettingsIpcChannel } from "../../../../shared/channels/settings.ts";
import { RESERVED_PREFERENCE_KEYS } from "../../../../shared/settings/preferences.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const FlagsSchema = z.record(z.string(), z.boolean());
const PreferencesSchema = z.record(z.string(), z.unknown());
const UserRequestSchema = z.object({ userId: z.string().min(1) });

const UserSettingsSchema = z.object({
  id: z.string(),
  userId: z.string(),
  featureFlags: FlagsSchema,
  preferences: PreferencesSchema,
  createdAt: z.number(),
  updatedAt: z.number(),
});

export const UpdateUserSettingsRequestSchema = UserRequestSchema.extend({
  featureFlags: FlagsSchema.optional(),
  preferences: PreferencesSchema.refine(
    (preferences) => !RESERVED_PREFERENCE_KEYS.some((key) => Object.hasOwn(preferences, key)),
    "Reserved preferences can't be set here",
  ).optional(),
});

const FullDiskAccessSchema = z.object({
  available: z.boolean(),
  reason: z.enum(["not-macos", "file-not-found", "no-permission"]).optional(),
});

const CapabilitiesSchema = z.object({
  fullDiskAccess: FullDiskAccessSchema,
  platform: z.object({ os: z.string(), isMacOS: z.boolean(), isWindows: z.boolean(), isLinux: z.boolean() }),
  imports: z.object({ imessage: z.boolean(), appleNotes: z.boolean(), iphoneBackup: z.boolean() }),
  checkedAt: z.number(),
});

const DestructiveDialogRequestSchema = z.object({
  title: z.string(),
  message: z.string(),
  detail: z.string(),
  level: z.string().optional(),
  buttons: z.object({ confirm: z.string().optional(), cancel: z.string().optional() }).optional(),
});

export const settingsChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(SettingsIpcChannel.GET_USER_SETTINGS, {
      description: "Get user settings including feature flags",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ settings: UserSettingsSchema.nullable() }),
    })
    .withDirectResponseChannel(SettingsIpcChannel.UPDATE_USER_SETTINGS, {
      description: "Update user settings",
      requestSchema: UpdateUserSettingsRequestSchema,
      responseSchema: z.object({ success: z.boolean(), settings: UserSettingsSchema.optional() }),
    })
    .withDirectResponseChannel(SettingsIpcChannel.GET_FEATURE_FLAGS, {
      description: "Get feature flags for a user",
      requestSchema: UserRequestSchema,
      responseSchema: z.object({ flags: FlagsSchema }),
    })
    .withDirectResponseChannel(SettingsIpcChannel.SET_FEATURE_FLAG, {
      description: "Set a feature flag value",
      requestSchema: UserRequestSchema.extend({ flag: z.string().min(1), value: z.boolean() }),
      responseSchema: z.object({ success: z.boolean(), flags: FlagsSchema }),
    })
    .withDirectResponseChannel(SettingsIpcChannel.GET_CAPABILITIES, {
      description: "Get system capabilities including FDA status and platform info",
      responseSchema: CapabilitiesSchema,
    })
    .withDirectResponseChannel(SettingsIpcChannel.CHECK_FULL_DISK_ACCESS, {
      description: "Check Full Disk Access permission status (macOS)",
      responseSchema: FullDiskAccessSchema,
    })
    .withDirectResponseChannel(SettingsIpcChannel.OPEN_FDA_SETTINGS, {
      description: "Open System Settings to Full Disk Access panel (macOS)",
      responseSchema: z.object({ success: z.boolean() }),
    })
    .withDirectResponseChannel(SettingsIpcChannel.SHOW_DESTRUCTIVE_DIALOG, {
      description: "Show destructive action confirmation dialog",
      requestSchema: DestructiveDialogRequestSchema,
      responseSchema: z.object({ confirmed: z.boolean(), timestamp: z.number() }),
    }),
);
