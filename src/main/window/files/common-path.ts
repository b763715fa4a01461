/*
 * Resolves a symbolic folder name to a path of the running application, as the platform shell
 * reports it. An unknown name throws.
 */
import { join, normalize } from "node:path";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

/** Names a folder of the application's own installation. */
export function getCommonPath(type: string): string {
  const { application } = getPlatformShell();
  const resourcesPath = normalize(application.resourcesPath);
  switch (type) {
    case "projectRoot":
      return application.getAppPath();
    case "resourcesPath":
      return resourcesPath;
    case "extraResources":
      // Packaged, the extra files lie below the resources folder; otherwise they are taken from
      // the source tree.
      return application.isPackaged
        ? join(resourcesPath, "external")
        : join(application.getAppPath(), "src/main/external");
    default:
      throw new Error(`Unknown "type" => "${type}"`);
  }
}
