/*
 * Announces a finished export in a message box and, on request, reveals the file through the shell
 * service. The pressed index is turned back into its label to choose the result.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { ShellService } from "../../services/shell/shell-service.ts";

export interface ExportSuccessOptions {
  readonly title?: string;
  readonly message?: string;
  readonly detail?: string;
  /** The exported file. */
  readonly filePath: string;
}

/**
 * The labels are compared as text further down, so a new wording must be changed there as well.
 */
const BUTTONS = ["OK", "Open Folder"];

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.export-success");

/** Tells of an exported file and shows it in its folder when the user wishes. */
export async function showExportSuccessDialog(
  options: ExportSuccessOptions,
): Promise<"open" | "ok" | "cancelled"> {
  const { title = "Export Successful", message = "File was exported successfully", filePath } = options;
  try {
    const pressed = await getPlatformShell().dialogs.messageBox({
      type: "info",
      title,
      message,
      detail: options.detail || `Saved to: ${filePath}`,
      buttons: BUTTONS,
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    });
    if (BUTTONS[pressed] === "OK") return "ok";
    // Dismissing the box reports cancelId 0 and so ends as "ok". Only an index outside the two
    // buttons gets here.
    if (BUTTONS[pressed] !== "Open Folder") return "cancelled";
    // Awaited inside the try, so a failed reveal is logged and answered with "cancelled", although
    // the file was exported.
    await new ShellService().revealInExplorer({ type: "physical", path: filePath });
    return "open";
  } catch (error) {
    logger.error("Failed to show export success dialog", { error });
    return "cancelled";
  }
}
