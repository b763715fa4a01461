/*
 * Shows a message box through the platform shell, laying the caller's options over common
 * defaults. A failure is logged and becomes a number, so callers can await the answer without a
 * catch.
 */
import type { MessageBoxOptions } from "../../../shell/api/dialogs.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { messageOf } from "../../libs/message-of.ts";

const DEFAULTS = { type: "info", title: "Kestrune", buttons: ["OK"], defaultId: 0, noLink: true } as const;

/** The index of the chosen button, or -1 when the box could not be shown. */
export async function showNativeAlert(options: MessageBoxOptions): Promise<number> {
  try {
    // Later keys win: a caller's buttons replace the single OK.
    return await getPlatformShell().dialogs.messageBox({ ...DEFAULTS, ...options });
  } catch (error) {
    const logger = OTelLoggerFactory.getLogger("kestrune.features.auto-update");
    logger.error("Failed to show alert dialog", { error: messageOf(error) });
    return -1;
  }
}
