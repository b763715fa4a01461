/*
 * Shows a message box with a confirming and a cancelling button and reports whether the user
 * agreed. The exported function adds the time to the answer, while askForConfirmation builds the
 * box and turns every failure into a refusal.
 */
import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface DestructiveDialogRequest {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  /** "critical" is shown as an error, anything else as a warning. */
  readonly level?: string;
  readonly buttons?: { readonly confirm?: string; readonly cancel?: string };
}

export interface DestructiveDialogResult {
  readonly confirmed: boolean;
  /**
   * Taken after the box was answered or failed, not when it was opened.
   */
  readonly timestamp: Date;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.destructive-action-dialog");

/** Asks before something is lost. Only a press of the confirming button agrees; Enter and closing decline. */
export async function showDestructiveActionDialog(
  request: DestructiveDialogRequest,
  parent?: ShellWindow,
): Promise<DestructiveDialogResult> {
  const confirmed = await askForConfirmation(request, parent);
  return { confirmed, timestamp: new Date() };
}

async function askForConfirmation(
  { title, message, detail, level, buttons }: DestructiveDialogRequest,
  parent: ShellWindow | undefined,
): Promise<boolean> {
  try {
    const { dialogs, windows } = getPlatformShell();
    // The order of the buttons carries the meaning: confirm is 0 and cancel is 1. Both defaultId
    // and cancelId point to 1, so reordering the buttons means changing these ids and the
    // comparison below.
    const answer = await dialogs.messageBox(
      {
        type: level === "critical" ? "error" : "warning",
        title,
        message,
        detail,
        buttons: [buttons?.confirm ?? "Confirm", buttons?.cancel ?? "Cancel"],
        defaultId: 1,
        cancelId: 1,
        noLink: true,
      },
      parent ?? windows.focused(),
    );
    return answer === 0;
  } catch (error) {
    logger.error("Failed to show destructive action dialog", { error });
    // A box that couldn't be shown counts as a refusal, so callers need not handle an error and
    // nothing is deleted unasked.
    return false;
  }
}
