import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import type { WindowManager } from "../../window/window-manager.ts";

/** Ends an application in which everything has stopped: no window may hold that up. */
export function closeWindowsAndQuit(windowManager: Pick<WindowManager, "getAllWindows">): void {
  for (const window of Array.from(windowManager.getAllWindows().values())) {
    window.dropCloseHandlers();
    window.close();
  }
  getPlatformShell().application.quit();
}
