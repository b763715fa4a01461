import { join, resolve } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isInside } from "../guards/is-inside.ts";
import { InvalidPathError } from "../paths/file-system-errors.ts";
import { parseVirtualPath } from "../paths/path-parser.ts";
import { leadsOutside } from "./leads-outside.ts";
import { type FileAccess, LocalStorageAdapter } from "./local-storage-adapter.ts";

/** Serves "app://" paths from the application's data folder. */
export class AppStorageAdapter extends LocalStorageAdapter {
  readonly #root: string;

  constructor(root: string) {
    super("AppStorageAdapter", OTelLoggerFactory.getLogger("kestrune.api.filesystem.adapters.app"));
    this.#root = resolve(root);
  }

  getRoot(): string {
    return this.#root;
  }

  async readBinary(path: string): Promise<Uint8Array> {
    return this.readBytes(path, "reading binary file");
  }

  protected async locate(path: string, access: FileAccess): Promise<string> {
    const { scheme, relativePath } = parseVirtualPath(path);
    if (scheme !== "app") {
      throw new InvalidPathError(`AppStorageAdapter can only handle app:// URIs, got: ${scheme}://`, path);
    }
    // The join keeps a relative path with a leading slash below the root: "/data" and "/a" give
    // "/data/a", where resolve alone would give "/a".
    const physicalPath = resolve(join(this.#root, relativePath));
    // Compares text only, after ".." has been collapsed. Links take a look at the disk, which is
    // why they are tested last.
    if (!isInside(this.#root, physicalPath)) {
      throw new InvalidPathError(`Path escapes app root: ${path}`, path);
    }
    if (await leadsOutside(this.#root, physicalPath, access)) {
      throw new InvalidPathError(`Path escapes app root through a link: ${path}`, path);
    }
    return physicalPath;
  }
}
