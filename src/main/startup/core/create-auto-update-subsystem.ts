/*
 * Wires the auto-update subsystem to the platform's updater, the quit intent and the window
 * manager, which it receives as plain functions and objects.
 */
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { AutoUpdateSubsystem } from "../../services/auto-update/auto-update-subsystem.ts";
import { UpdateInstaller } from "../../services/auto-update/update-installer.ts";
import { closeWindowsAndQuit } from "../life/close-windows-and-quit.ts";
import { clearQuitIntent, setQuitIntent } from "../life/quit-intent.ts";

export function createAutoUpdateSubsystem(container: DIContainer): AutoUpdateSubsystem {
  const { application, updater } = getPlatformShell();
  return new AutoUpdateSubsystem(container.resolve(ServiceTokens.CentralEventBus), {
    application,
    updater,
    // Resolved at each call, so the settings service need not be bound when the subsystem is
    // created.
    findSettings: () => container.resolve(ServiceTokens.SettingsService),
    installer: new UpdateInstaller({
      updater,
      quitIntent: { set: setQuitIntent, clear: clearQuitIntent },
      quit: () => application.quit(),
      // Unlike quit above, this way out goes through the window manager, which is also looked up
      // only when needed.
      endWithoutUpdate: () => closeWindowsAndQuit(container.resolve(ServiceTokens.WindowManager)),
    }),
  });
}
