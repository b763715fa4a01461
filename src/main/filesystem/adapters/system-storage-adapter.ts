import { isAbsolute } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { PathBlacklist } from "../guards/path-blacklist.ts";
import { realEntryLocation, realLocation } from "../guards/real-location.ts";
import { InvalidPathError } from "../paths/file-system-errors.ts";
import { parseVirtualPath } from "../paths/path-parser.ts";
import { type FileAccess, LocalStorageAdapter } from "./local-storage-adapter.ts";

/** Serves "system://" paths: any place of the machine, with the system's own folders closed to changes. */
export class SystemStorageAdapter extends LocalStorageAdapter {
  constructor() {
    super("SystemStorageAdapter", OTelLoggerFactory.getLogger("kestrune.api.filesystem.adapters.system"));
  }

  getRoot(): string {
    return "/";
  }

  protected async locate(path: string, access: FileAccess): Promise<string> {
    const { scheme, relativePath } = parseVirtualPath(path);
    if (scheme !== "system") {
      throw new InvalidPathError(
        `SystemStorageAdapter can only handle system:// URIs, got: ${scheme}://`,
        path,
      );
    }
    const physicalPath = toPlatformPath(relativePath);
    if (!isAbsolute(physicalPath)) throw new InvalidPathError(`System paths must be absolute: ${path}`, path);
    if (access === "write" || access === "delete") {
      // Checked as spelled and again where it really lies, or a link could lead around the list.
      PathBlacklist.validate(physicalPath, access);
      // Writing follows a final link, but deleting removes the link itself, so there only the
      // folders before it are followed.
      const locationOf = access === "write" ? realLocation : realEntryLocation;
      PathBlacklist.validate(await locationOf(physicalPath), access);
    }
    return physicalPath;
  }
}

// Items of a Windows drive carry "system:///C:/Users".
function toPlatformPath(path: string): string {
  // "/C:/Users" becomes "C:/Users"; "/etc" stays as it is.
  return process.platform === "win32" ? path.replace(/^\/(?=[a-z]:)/i, "") : path;
}
