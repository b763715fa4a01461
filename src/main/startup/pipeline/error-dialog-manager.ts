/*
 * Puts a failed start before the user in a native message box and carries out the answer. The
 * severity of the error picks the box: a fatal error offers the log, a settings reset or quitting,
 * a degrading one is only acknowledged, and the rest pass without a box. The platform shell is
 * fetched when a dialog is due, not in the constructor, so a manager can be built before there is
 * a shell. A reset closes the settings database first, then deletes it and by default relaunches.
 */
import { join } from "node:path";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { localDate } from "../../core/logging/local-date.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { resetSettings } from "../../services/settings/reset-settings.ts";
import { ErrorSeverity } from "./error-severity.ts";
import type { StartupError } from "./startup-error.ts";

/**
 * Serves both as the file name in the database folder and as the name under which the connection
 * is closed, so the two have to stay the same.
 */
const SETTINGS_DATABASE = "settings.db";

export interface ErrorDialogOptions {
  /** After "View Logs" and "Quit". */
  readonly autoQuitOnFatal: boolean;
  /**
   * When false, a reset ends with neither relaunch nor quit, whatever `autoQuitOnFatal` says.
   */
  readonly autoRelaunchOnReset: boolean;
  /** Today's log of errors by default. */
  readonly logFilePath?: string;
  readonly settingsDbPath?: string;
}

export type ErrorDialogChoice = "view-logs" | "reset-settings" | "quit" | "continue";

/** Tells the user why the start failed, and does what the user chooses. */
export class ErrorDialogManager {
  readonly #options: ErrorDialogOptions;

  constructor(options: Partial<ErrorDialogOptions> = {}) {
    this.#options = { autoQuitOnFatal: true, autoRelaunchOnReset: true, ...options };
  }

  /** Only fatal and degrading errors are the user's business. */
  async showErrorDialog(error: StartupError): Promise<ErrorDialogChoice> {
    if (error.severity === ErrorSeverity.FATAL) return this.showFatalDialog(error);
    if (error.severity === ErrorSeverity.DEGRADED) return this.showDegradedDialog(error);
    return "continue";
  }

  /**
   * Doesn't look at the severity of the error: the runner calls it directly, going by the severity
   * in the step's config.
   */
  async showFatalDialog(error: StartupError): Promise<ErrorDialogChoice> {
    const { application, dialogs } = getPlatformShell();
    // In the order of the buttons below, because the answer is a button's index: 1 means "Reset
    // Settings" and gives "reset-settings".
    const choices = ["view-logs", "reset-settings", "quit"] as const;
    const answer = await dialogs.messageBox({
      type: "error",
      title: "Startup Failed",
      message: "Kestrune failed to start",
      detail: describe(error),
      buttons: ["View Logs", "Reset Settings", "Quit"],
      defaultId: 2,
      cancelId: 2,
      noLink: true,
    });
    // An index that matches no button counts as quitting.
    const choice = choices[answer] ?? "quit";
    if (choice === "view-logs") await this.#openLog();
    if (choice === "reset-settings") {
      await this.#deleteSettings();
      if (!this.#options.autoRelaunchOnReset) return choice;
      application.relaunch();
      application.quit();
    } else if (this.#options.autoQuitOnFatal) {
      application.quit();
    }
    return choice;
  }

  async showDegradedDialog(error: StartupError): Promise<ErrorDialogChoice> {
    // The answer isn't read, since pressing the one button and closing the box come to the same.
    await getPlatformShell().dialogs.messageBox({
      type: "warning",
      title: "Limited Functionality",
      message: "Some features may be unavailable",
      detail: error.userMessage,
      buttons: ["Continue"],
      noLink: true,
    });
    return "continue";
  }

  /** Quitting is left to the caller. */
  async showGenericError(title: string, message: string, detail?: string): Promise<ErrorDialogChoice> {
    await getPlatformShell().dialogs.messageBox({
      type: "error",
      title,
      message,
      detail,
      buttons: ["OK"],
      noLink: true,
    });
    return "quit";
  }

  /** Whether the user agrees to the action, given as in "delete the old settings". */
  async showRecoveryConfirmation(action: string, detail?: string): Promise<boolean> {
    const answer = await getPlatformShell().dialogs.messageBox({
      type: "warning",
      title: "Confirm Recovery Action",
      message: `Are you sure you want to ${action}?`,
      detail,
      buttons: ["Cancel", "Proceed"],
      defaultId: 0,
      cancelId: 0,
      noLink: true,
    });
    // 1 is "Proceed". Cancel is both the default and the answer to closing the box, so agreement
    // takes a deliberate choice.
    return answer === 1;
  }

  async #openLog(): Promise<void> {
    const { openers } = getPlatformShell();
    const logFolder = getCommonUserPath("logs");
    // The day is taken when the user asks: a failure before midnight that is answered after it
    // leads to the new day's file.
    const logFile = this.#options.logFilePath ?? join(logFolder, `error-${localDate(new Date())}.log`);
    // A falsy result means the file was opened. A refusal, say because there is no such file,
    // leads on to the folder.
    if (!(await openers.openPath(logFile))) return;
    const refusal = await openers.openPath(logFolder);
    if (refusal) throw new Error(`The logs could not be opened: ${refusal}`);
  }

  /** There may be none, or none that can be moved: the next start then meets the same settings. */
  async #deleteSettings(): Promise<void> {
    try {
      // Shares the `try` with the deletion, so a connection that can't be closed also leaves the
      // file alone.
      await closeSettings();
      resetSettings(this.#options.settingsDbPath ?? join(getCommonUserPath("database"), SETTINGS_DATABASE));
    } catch {
      // The next start tells.
    }
  }
}

/** Some systems delete no file that is open. */
async function closeSettings(): Promise<void> {
  const container = DIContainer.getInstance();
  // The start can fail before the database service is bound; then there is no connection to close
  // here.
  if (!container.hasBinding(ServiceTokens.DatabaseInfra)) return;
  await container.resolve(ServiceTokens.DatabaseInfra).connectionManager.closeConnection(SETTINGS_DATABASE);
}

/**
 * User message "A", message "B" and step "db" give "A", an empty line, "Technical details: B" and
 * "Step: db". Equal messages are shown once.
 */
function describe({ userMessage, message, stepId }: StartupError): string {
  return [
    userMessage,
    ...(message === userMessage ? [] : ["", `Technical details: ${message}`]),
    ...(stepId ? [`Step: ${stepId}`] : []),
  ].join("\n");
}
