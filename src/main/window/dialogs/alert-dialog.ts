/*
 * Shows a message box through the platform shell, with a single OK button unless the caller's
 * options replace it, and turns a failure into a logged −1.
 */
import type { MessageBoxOptions } from "../../../shell/api/dialogs.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

const DEFAULTS: MessageBoxOptions = {
  type: "info",
  title: "Kestrune",
  message: "",
  buttons: ["OK"],
  defaultId: 0,
  noLink: true,
};

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.alert");

/** The index of the pressed button, or −1 when the box could not be shown. */
export async function alertDialog(options: Partial<MessageBoxOptions>): Promise<number> {
  try {
    // The caller's keys come last and win, even one set to undefined. Awaiting here lets the catch
    // see a rejection.
    return await getPlatformShell().dialogs.messageBox({ ...DEFAULTS, ...options });
  } catch (error) {
    logger.error("Failed to show alert dialog", { error });
    return -1;
  }
}
