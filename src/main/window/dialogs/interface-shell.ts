/*
 * Gathers the dialog functions in one object for callers that want a single entry point. Nothing
 * is wrapped: arguments, results and failures are those of the function behind a field.
 */
import { showOpenDialogWindow } from "../../services/users/show-open-dialog-window.ts";
import { alertDialog } from "./alert-dialog.ts";
import { showConfirmDialog } from "./confirm-dialog.ts";
import { showCustomDialog } from "./custom-dialog.ts";
import { showExportSuccessDialog } from "./export-success-dialog.ts";
import { showProgressDialog } from "./progress-dialog.ts";
import { showPromptDialog } from "./prompt-dialog.ts";
import { showNotification } from "./show-notification.ts";
import { showSaveDialog } from "./show-save-dialog.ts";

/** Every dialog that the main part can show. */
export class InterfaceShell {
  // What can be picked follows the options of both, not their names.
  readonly selectFolderFromOS = showOpenDialogWindow;
  readonly openFileFromOS = showOpenDialogWindow;
  /**
   * A failure rejects here, whereas the alert and confirm dialogs answer it with a value.
   */
  readonly showSaveDialog = showSaveDialog;
  readonly showAlertDialog = alertDialog;
  readonly showExportSuccessDialog = showExportSuccessDialog;
  readonly showConfirmDialog = showConfirmDialog;
  /**
   * Resolves as soon as the dialog is visible, without the typed text.
   */
  readonly showPromptDialog = showPromptDialog;
  /**
   * Stays pending until the work is complete, cancelled or its window closed.
   */
  readonly showProgressDialog = showProgressDialog;
  readonly showNotification = showNotification;
  readonly showCustomDialog = showCustomDialog;
}
