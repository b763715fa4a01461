import { errorTypeOf } from "../../libs/error-type-of.ts";
import { PermissionError } from "../paths/file-system-errors.ts";
import { buildLocalFileUrl, checkUrlScheme } from "../paths/local-file-url.ts";
import { ContextFileAccess } from "./context-file-access.ts";

export interface WindowFile {
  readonly validPath: boolean;
  /** The address that a window can load; empty when there is none. */
  readonly fullPath: string;
}

/** Tells where files lie, for programs outside and for windows. Whoever needs it asks again: vaults can move. */
export abstract class PhysicalPaths extends ContextFileAccess {
  abstract exists(path: string): Promise<boolean>;

  async resolveToPhysicalPath(path: string): Promise<string> {
    const permitted = this.permit("read", path);
    const { vfs, quotaTracker } = this.infrastructure;
    quotaTracker.recordRead(this.ctx.id);
    const physicalPath = await vfs.getAdapter(permitted).getPhysicalPath(permitted);
    this.trackOperation("resolvePhysicalPath", permitted);
    return physicalPath;
  }

  async toWindowUrl(path: string, scheme = "kestrune"): Promise<string> {
    checkUrlScheme(scheme);
    return buildLocalFileUrl(scheme, await this.resolveToPhysicalPath(path));
  }

  /** Never fails: what can't be shown has no valid path. */
  async validateForWindow(path: string, scheme = "kestrune"): Promise<WindowFile> {
    try {
      if (await this.exists(path)) return { validPath: true, fullPath: await this.toWindowUrl(path, scheme) };
    } catch (error) {
      this.logger.warn("validateForWindow failed", {
        errorType: errorTypeOf(error),
        isPermissionError: error instanceof PermissionError,
        contextType: this.ctx.type,
      });
    }
    return { validPath: false, fullPath: "" };
  }
}
