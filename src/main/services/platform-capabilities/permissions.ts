/*
 * Maps each permission type to the name shown in dialogs and to a function that opens the matching
 * settings. showSystemPermissionDialog looks up its entry here by the type in the request.
 */
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { SystemCapabilities } from "./system-capabilities.ts";

interface Permission {
  readonly displayName: string;
  openSettings(): Promise<void>;
}

/** The permissions of macOS that a feature can miss, and where the user grants them. */
export const PERMISSIONS = {
  camera: { displayName: "Camera Access", openSettings: () => openPrivacyPane("Privacy_Camera") },
  microphone: { displayName: "Microphone Access", openSettings: () => openPrivacyPane("Privacy_Microphone") },
  screen: { displayName: "Screen Recording", openSettings: () => openPrivacyPane("Privacy_ScreenCapture") },
  clipboard: { displayName: "Clipboard Access", openSettings: () => openPrivacyPane("Privacy_Pasteboard") },
  "full-disk-access": {
    displayName: "Full Disk Access",
    openSettings: SystemCapabilities.openFullDiskAccessSettings,
  },
} as const satisfies Record<string, Permission>;

/**
 * Derived from the table, so a new entry there at once becomes a valid permission type.
 */
export type PermissionType = keyof typeof PERMISSIONS;

function openPrivacyPane(name: string): Promise<void> {
  const link = `x-apple.systempreferences:com.apple.preference.security?${name}`;
  // The shell is fetched at the time of the call, so the table can be built before a shell has
  // been provided.
  return getPlatformShell().openers.openExternal(link);
}
