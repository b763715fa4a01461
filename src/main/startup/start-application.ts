import { ApplicationStartError } from "../../shell/application/application-start-error.ts";
import { BrowserStartError } from "../../shell/browser/browser-start-error.ts";
import { createDesktopShell, type DesktopShell } from "../../shell/desktop-shell.ts";
import { logEarly } from "../core/logging/log-early.ts";
import { OTelLoggerFactory } from "../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../core/platform/platform-shell.ts";
import { applyE2EUserDataOverride } from "./apply-e2e-user-data-override.ts";
import { configureDevelopmentDockIcon } from "./core/configure-development-dock-icon.ts";

/** Starts the browser first, since it takes longest, and loads and starts everything else meanwhile. */
export async function startApplication(appData: string): Promise<void> {
  const failedTries: BrowserStartError[] = [];
  let userDataFolder = "";
  let servedShell: DesktopShell | undefined;
  try {
    const shell = await createDesktopShell({
      logger: OTelLoggerFactory.getLogger("kestrune.shell"),
      appData,
      prepare(application) {
        applyE2EUserDataOverride(application);
        userDataFolder = application.getPath("userData");
      },
      developmentOrigin: findDevelopmentOrigin(),
      onFailedTry: (error) => failedTries.push(error),
    });
    const { initializeApplication } = await import("./core/initialize-application.ts");
    providePlatformShell(shell);
    configureDevelopmentDockIcon();
    servedShell = shell;
    await initializeApplication();
    shell.announceReady();
    await shell.open();
    for (const { cause: error } of failedTries) logEarly("warn", "The browser needed another try", { error });
  } catch (error) {
    if (error instanceof ApplicationStartError && error.code === "already-running") process.exit(0);
    const isMeantForUsers = error instanceof ApplicationStartError || error instanceof BrowserStartError;
    console.error(isMeantForUsers ? error.message : error);
    if (servedShell) await stopServices(servedShell);
    const isDiskFull = error instanceof BrowserStartError && error.code === "disk-full";
    // A folder that we can't have is no place for a log either.
    if (!(error instanceof ApplicationStartError) && !isDiskFull) {
      const { logFailedStart } = await import("./bootstrap/log-failed-start.ts");
      await logFailedStart(userDataFolder, error);
    }
    process.exit(1);
  }
}

/** A browser that doesn't start may show it only after minutes, when all else is at work. Never fails. */
async function stopServices({ application }: DesktopShell): Promise<void> {
  application.refuseLaunches();
  const { getRuntimeShutdownBarrier } = await import("./life/runtime-shutdown-barrier.ts");
  // It has logged what did not stop.
  await getRuntimeShutdownBarrier()
    .run("start-failed")
    .catch(() => {});
}

/** Of the server that builds the window's pages as they are changed. */
function findDevelopmentOrigin(): string | undefined {
  const isDevelopment = process.env.NODE_ENV === "development";
  return isDevelopment ? URL.parse(process.env.MAIN_WINDOW_DEV_SERVER_URL ?? "")?.origin : undefined;
}
