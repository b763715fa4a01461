/*
 * Asks the user to grant a macOS permission and, if they agree, opens the settings for it.
 * askForPermission takes the name and the opener from PERMISSIONS, fills gaps in the request with
 * default texts and returns the action. The exported function adds the time.
 */
import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { PERMISSIONS, type PermissionType } from "./permissions.ts";

/** A request that names no feature brings its own message. */
export type PermissionDialogRequest = {
  readonly permissionType: PermissionType;
  readonly title?: string;
  readonly detail?: string;
  readonly buttons?: { readonly openSettings?: string; readonly cancel?: string };
  readonly required?: boolean;
} & (
  | { readonly featureName: string; readonly message?: string }
  | { readonly featureName?: undefined; readonly message: string }
);

export interface PermissionDialogResult {
  /**
   * "open-settings" says that the settings were opened, not that the permission was granted.
   * "cancel" also covers failures and other systems.
   */
  readonly action: "open-settings" | "cancel";
  readonly timestamp: Date;
}

/**
 * Step 1 names the default button label. A request with its own openSettings label should bring
 * its own detail too, or the text won't match.
 */
const DEFAULT_DETAIL = `To enable this feature:

1. Click "Open Settings" below
2. Find Kestrune in the list and enable it
3. Restart Kestrune to apply the change`;

const logger = OTelLoggerFactory.getLogger("kestrune.services.permission-dialog");

/** Explains a permission that macOS withholds and leads to its settings. */
export async function showSystemPermissionDialog(
  request: PermissionDialogRequest,
  parent?: ShellWindow,
): Promise<PermissionDialogResult> {
  const action = await askForPermission(request, parent);
  return { action, timestamp: new Date() };
}

async function askForPermission(
  request: PermissionDialogRequest,
  parent: ShellWindow | undefined,
): Promise<PermissionDialogResult["action"]> {
  // Checked before the box is built, so on other systems the user sees nothing.
  if (process.platform !== "darwin") {
    logger.warn("showSystemPermissionDialog is only available on macOS");
    return "cancel";
  }
  try {
    const { displayName, openSettings } = PERMISSIONS[request.permissionType];
    const { dialogs, windows } = getPlatformShell();
    // Texts of the request win over the defaults. With "Mail Import" and full disk access, the
    // defaults give "Full Disk Access Required" and "Mail Import requires Full Disk Access
    // permission." The request type demands a message when no feature is named, so the default
    // never lacks a name.
    const answer = await dialogs.messageBox(
      {
        type: "info",
        title: request.title ?? `${displayName} Required`,
        message: request.message ?? `${request.featureName} requires ${displayName} permission.`,
        detail: request.detail ?? DEFAULT_DETAIL,
        buttons: [request.buttons?.openSettings ?? "Open Settings", request.buttons?.cancel ?? "Cancel"],
        defaultId: 0,
        cancelId: 1,
        noLink: true,
      },
      parent ?? windows.focused(),
    );
    // Button 0 opens the settings, and any other answer declines. Unlike in the destructive
    // dialog, Enter agrees here, since defaultId is 0.
    if (answer !== 0) return "cancel";
    // Awaited inside the try, so that a failure to open the settings is logged and returned as
    // "cancel" instead of rejecting.
    await openSettings();
    return "open-settings";
  } catch (error) {
    logger.error("Failed to show system permission dialog", { error });
    return "cancel";
  }
}
