/*
 * Opens the native save dialog, translating btnLabel and msg into the shell's own option names.
 * Cancelling is an ordinary result with `canceled` set, while a failure is logged and rejects.
 */
import type { FileFilter } from "../../../shell/api/dialogs.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface SaveDialogOptions {
  readonly title?: string;
  readonly btnLabel?: string;
  readonly filters?: readonly FileFilter[];
  /** The proposed folder or file. */
  readonly defaultPath?: string;
  readonly msg?: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.save-window");

export async function showSaveDialog(
  options: SaveDialogOptions = {},
): Promise<{ canceled: boolean; filePath?: string }> {
  const { title = "Save File", btnLabel = "Save", filters, defaultPath, msg } = options;
  try {
    const dialogs = getPlatformShell().dialogs;
    return await dialogs.save({ title, buttonLabel: btnLabel, filters, defaultPath, message: msg });
  } catch (error) {
    logger.error("showSaveDialog failed", { error });
    // A TypeError "No display" becomes the message "TypeError: No display"; the original error
    // stays available as the cause.
    throw new Error(String(error), { cause: error });
  }
}
