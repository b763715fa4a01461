/*
 * Sets the dock icon from a file in the source tree when the application runs unpackaged on macOS.
 * Whatever is missing ends in a log line at most, never in an exception of its own.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { logEarly } from "../../core/logging/log-early.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

const DEVELOPMENT_ICON = "src/renderer/public/assets/icon-512.png";

/** An installed application has its icon from its bundle. */
export function configureDevelopmentDockIcon(): void {
  const { application, image } = getPlatformShell();
  if (process.platform !== "darwin" || application.isPackaged || !application.setDockIcon) return;
  const iconPath = join(application.getAppPath(), DEVELOPMENT_ICON);
  if (!existsSync(iconPath)) {
    logEarly("warn", "Development dock icon not found", { iconPath });
    return;
  }
  const icon = image(iconPath);
  // A file that exists may still not decode to an image, and an empty one must not reach the dock.
  if (icon.isEmpty()) {
    logEarly("warn", "Development dock icon failed to load", { iconPath });
    return;
  }
  application.setDockIcon(icon);
  logEarly("info", "Development dock icon configured", { iconPath });
}
