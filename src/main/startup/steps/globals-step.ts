import { AppearanceIpcChannel } from "../../../../shared/channels/appearance.ts";
import type { RequestEvent } from "../../../shell/api/request-hub.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { ErrorSeverity } from "../pipeline/error-severity.ts";
import type { StartupStep, StartupStepConfig } from "../pipeline/startup-step.ts";
import { initializeProcessGlobals } from "./process-globals.ts";

export class GlobalsStep implements StartupStep {
  static readonly config: Partial<StartupStepConfig> = {
    displayName: "Initializing globals",
    timeoutMs: 5_000,
    severity: ErrorSeverity.FATAL,
  };

  readonly id = "globals";

  async run(): Promise<void> {
    await initializeProcessGlobals();
    getPlatformShell().requests.on(AppearanceIpcChannel.SET_NATIVE_THEME, followWindowTheme);
  }
}

/** Title bars, menus and dialogs of the system take on the colours of the window. */
function followWindowTheme({ sender }: RequestEvent, mode: unknown): void {
  if (mode !== "light" && mode !== "dark" && mode !== "system") return;
  getPlatformShell().application.setThemeSource(mode);
  // The page has just stored the mode. It keeps it anyway, only later.
  sender.page.flushStorage().catch(() => {});
}
