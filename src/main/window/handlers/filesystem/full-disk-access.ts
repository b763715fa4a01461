/*
 * Decides whether messages can be imported, asking the user only when access isn't there yet. It
 * opens the settings once the user agrees, then asks for a confirmation. Refusals come back as a
 * false status with a message, while errors from the dialogs or settings reach the caller.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import { SystemCapabilities } from "../../../services/platform-capabilities/system-capabilities.ts";

export interface AccessAnswer {
  readonly status: boolean;
  readonly message: string;
}

/** Leads the user to the permission without which macOS keeps the messages to itself. */
export async function requestFullDiskAccess(logger: NamedLogger): Promise<AccessAnswer> {
  if (process.platform !== "darwin") {
    return { status: false, message: "iMessage is not supported on Windows" };
  }
  const granted: AccessAnswer = { status: true, message: "User granted permission" };
  // Checked before any dialog, so a user who has already granted access is not asked again.
  const early = SystemCapabilities.checkFullDiskAccess().available;
  if (early) {
    logger.info(`Early Access: ${early}`);
    return granted;
  }
  if (!(await askToOpenSettings())) {
    logger.info("User denied permission");
    return { status: false, message: "User denied permission" };
  }
  await SystemCapabilities.openFullDiskAccessSettings();
  // The settings must have been opened before this question, since it asks about what the user did
  // there.
  if (!(await askToCheckAgain())) return { status: false, message: "No access" };
  // macOS may grant it only to the next start, so the user's word counts.
  logger.info(`Access: ${SystemCapabilities.checkFullDiskAccess().available}`);
  return granted;
}

async function askToOpenSettings(): Promise<boolean> {
  const answer = await getPlatformShell().dialogs.messageBox({
    type: "info",
    buttons: ["OK", "Cancel"],
    title: "Permission Required",
    message: "Kestrune requires Full Disk Access to import iMessage messages.",
    detail:
      "Please click OK to open System Preferences and grant Full Disk Access by dragging Kestrune.app to the System Settings window.",
  });
  // The answer is the index of the button: 0 is OK, 1 is Cancel.
  return answer === 0;
}

async function askToCheckAgain(): Promise<boolean> {
  const answer = await getPlatformShell().dialogs.messageBox({
    type: "info",
    buttons: ["OK"],
    title: "Check Access",
    message: "Do you want to check if Kestrune has Full Disk Access?",
    detail: "Please click OK to continue.",
  });
  // The only button has index 0; any other number counts as no confirmation.
  return answer === 0;
}
