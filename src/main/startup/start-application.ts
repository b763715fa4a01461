import { ApplicationStartError } from "../../shell/application/application-start-error.ts";
import { BrowserStartError } from "../../shell/browser/browser-start-error.ts";
import { createDesktopShell } from "../../shell/desktop-shell.ts";
import { applyE2EUserDataOverride } from "./apply-e2e-user-data-override.ts";

/** Starts the browser first, since it takes longest, and loads the services meanwhile. */
export async function startApplication(): Promise<void> {
  try {
    const [shell, { startServices }] = await Promise.all([
      createDesktopShell({ prepare: applyE2EUserDataOverride }),
      import("./start-services.ts"),
    ]);
    await startServices(shell);
  } catch (error) {
    if (error instanceof ApplicationStartError && error.code === "already-running") process.exit(0);
    const isMeantForUsers = error instanceof ApplicationStartError || error instanceof BrowserStartError;
    console.error(isMeantForUsers ? error.message : error);
    process.exit(1);
  }
}
