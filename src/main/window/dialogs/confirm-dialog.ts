/*
 * Asks a yes-or-no question in a native message box and reduces the pressed button's index to a
 * boolean. A failure is logged and counts as a refusal.
 */
import type { MessageBoxOptions } from "../../../shell/api/dialogs.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface ConfirmDialogOptions {
  readonly type?: MessageBoxOptions["type"];
  readonly title?: string;
  readonly message: string;
  readonly detail?: string;
  readonly confirmLabel?: string;
  readonly cancelLabel?: string;
  /** Lets Enter confirm. */
  readonly defaultConfirm?: boolean;
}

/**
 * Both numbers are positions in the buttons array below, so the labels and these constants must
 * change together.
 */
const CONFIRM = 0;
const CANCEL = 1;

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.confirm");

/** Whether the user confirmed; a box that can't be shown confirms nothing. */
export async function showConfirmDialog(options: ConfirmDialogOptions): Promise<boolean> {
  try {
    // Dismissing the box reports cancelId, 1, hence false. Enter also cancels unless
    // defaultConfirm is set. Empty labels fall back like absent ones.
    const pressed = await getPlatformShell().dialogs.messageBox({
      type: options.type || "question",
      title: options.title || "Confirm",
      message: options.message,
      detail: options.detail,
      buttons: [options.confirmLabel || "OK", options.cancelLabel || "Cancel"],
      defaultId: options.defaultConfirm ? CONFIRM : CANCEL,
      cancelId: CANCEL,
      noLink: true,
    });
    return pressed === CONFIRM;
  } catch (error) {
    logger.error("Failed to show confirm dialog", { error });
    return false;
  }
}
