/*
 * Tests what the dialog manager shows for a startup error and what it does after each choice. The
 * platform shell is replaced by mocks, so the number that messageBox resolves to plays the button
 * pressed, and quitting or relaunching is merely recorded. Files are real, but lie in a temporary
 * folder that the environment variables name as the data folder. Shell, container and environment
 * are global, so they are put back after each test.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { ErrorDialogManager } from "./error-dialog-manager.ts";
import { StartupError } from "./startup-error.ts";

const messageBox = vi.fn<(options: { detail: string }) => Promise<number>>();
const openPath = vi.fn<(path: string) => Promise<string>>();
const application = { quit: vi.fn(), relaunch: vi.fn() };
/**
 * Positions of the buttons in the dialog for fatal errors, as the message box answers with an
 * index.
 */
const VIEW_LOGS = 0;
const RESET_SETTINGS = 1;
const QUIT = 2;

let userData: string;

beforeEach(() => {
  // The mocks are shared by the whole file, so calls counted in one test would otherwise show up
  // in the next.
  vi.clearAllMocks();
  userData = tempFolder();
  vi.stubEnv("TEST_HARNESS", "true");
  vi.stubEnv("TEST_DATA_PATH", userData);
  providePlatformShell({ application, dialogs: { messageBox }, openers: { openPath } } as unknown as Shell);
  openPath.mockResolvedValue("");
});
afterEach(() => {
  providePlatformShell(undefined);
  DIContainer.getInstance().reset();
  vi.unstubAllEnvs();
});

/**
 * The message is the technical text and can be varied, while the text for users stays the same.
 */
function errorOf(severity: "fatal" | "recoverable" | "degraded" | "ignorable", message = "EIO: i/o error") {
  return new StartupError(message, { stepId: "directories", severity, userMessage: "The disk is broken." });
}

describe("ErrorDialogManager", () => {
  it("tells what is wrong, for people and for experts", async () => {
    messageBox.mockResolvedValue(QUIT);
    await new ErrorDialogManager().showErrorDialog(errorOf("fatal"));
    // Here the technical message equals the one for users, so the dialog must not repeat it as
    // details.
    await new ErrorDialogManager().showErrorDialog(errorOf("fatal", "The disk is broken."));
    await new ErrorDialogManager().showErrorDialog(errorOf("degraded"));
    expect(messageBox.mock.calls.map(([{ detail }]) => detail)).toEqual([
      "The disk is broken.\n\nTechnical details: EIO: i/o error\nStep: directories",
      "The disk is broken.\nStep: directories",
      "The disk is broken.",
    ]);
    // Two of the three errors were fatal. The degraded one doesn't quit, even though the message
    // box gave the same answer.
    expect(application.quit).toHaveBeenCalledTimes(2);
  });

  it("stays silent about failures that the start gets over", async () => {
    for (const severity of ["recoverable", "ignorable"] as const) {
      expect(await new ErrorDialogManager().showErrorDialog(errorOf(severity))).toBe("continue");
    }
    expect(messageBox).not.toHaveBeenCalled();
  });

  it("opens the folder of the logs when the log itself can't be opened", async () => {
    messageBox.mockResolvedValue(VIEW_LOGS);
    // A text as the answer means that opening failed. It holds for the first call, the log file,
    // after which the default answer applies to the folder.
    openPath.mockResolvedValueOnce("There is no program for it.");
    const dialogs = new ErrorDialogManager({ autoQuitOnFatal: false, logFilePath: "/elsewhere/start.log" });
    expect(await dialogs.showErrorDialog(errorOf("fatal"))).toBe("view-logs");
    expect(openPath.mock.calls).toEqual([["/elsewhere/start.log"], [join(userData, "config/logs")]]);
    expect(application.quit).not.toHaveBeenCalled();
  });

  it("deletes the settings once nobody has them open, and starts anew even when there are none", async () => {
    const settings = join(userData, "config/database/settings.db");
    mkdirSync(join(userData, "config/database"), { recursive: true });
    writeFileSync(settings, "");
    // The check runs at the moment of closing: the file must still be there, which proves that the
    // connection is closed before the settings are deleted.
    const closeConnection = vi.fn(async () => expect(existsSync(settings)).toBe(true));
    const infrastructure = { connectionManager: { closeConnection } };
    DIContainer.getInstance().bind(ServiceTokens.DatabaseInfra, infrastructure as never, {
      type: "singleton",
    });
    messageBox.mockResolvedValue(RESET_SETTINGS);
    // The second round finds no settings file, and must close, relaunch and quit all the same. The
    // call counts add up over both rounds, hence the comparison with time.
    for (const time of [1, 2]) {
      expect(await new ErrorDialogManager().showErrorDialog(errorOf("fatal"))).toBe("reset-settings");
      expect(existsSync(settings)).toBe(false);
      expect(closeConnection).toHaveBeenCalledTimes(time);
      expect(application.relaunch).toHaveBeenCalledTimes(time);
      expect(application.quit).toHaveBeenCalledTimes(time);
    }
  });

  it("takes only the press of a button for consent", async () => {
    // In this dialog the button with index 1 gives consent and 0 declines.
    messageBox.mockResolvedValueOnce(1).mockResolvedValueOnce(0);
    const dialogs = new ErrorDialogManager();
    expect(await dialogs.showRecoveryConfirmation("delete the old settings")).toBe(true);
    expect(await dialogs.showRecoveryConfirmation("delete the old settings")).toBe(false);
  });
});
