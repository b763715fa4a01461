import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isInside } from "../guards/is-inside.ts";
import { InvalidPathError } from "../paths/file-system-errors.ts";
import { parseVirtualPath } from "../paths/path-parser.ts";
import { leadsOutside } from "./leads-outside.ts";
import { type FileAccess, LocalStorageAdapter } from "./local-storage-adapter.ts";

/** Knows where the data folder of each vault lies. */
export interface VaultFolders {
  /** Joins the paths with the vault's data folder; fails with "Vault not found: <vaultId>". */
  resolveMany(
    vaultId: string,
    relativePaths: readonly string[],
  ): readonly string[] | Promise<readonly string[]>;
  /** Fails while the vault's data folder isn't there. */
  requireFolder(vaultId: string): Promise<void>;
}

/** Serves "vault://" paths from the vaults' data folders. */
export class VaultStorageAdapter extends LocalStorageAdapter {
  /** The user may have placed the vault where other accounts can read. */
  protected override readonly folderMode = 0o700;
  readonly #folders: VaultFolders;

  constructor(folders: VaultFolders) {
    super("VaultStorageAdapter", OTelLoggerFactory.getLogger("kestrune.api.filesystem.adapters.vault"));
    this.#folders = folders;
  }

  override async exists(path: string): Promise<boolean> {
    parseVaultPath(path);
    return super.exists(path);
  }

  protected async locate(path: string, access: FileAccess): Promise<string> {
    const { vaultId, relativePath } = parseVaultPath(path);
    const [folder, physicalPath] = await this.#folders.resolveMany(vaultId, ["", relativePath]);
    if (folder === undefined || physicalPath === undefined || !isInside(folder, physicalPath)) {
      throw new InvalidPathError(`Path escapes vault: ${path}`, path);
    }
    if (await leadsOutside(folder, physicalPath, access)) {
      throw new InvalidPathError(`Path escapes vault through a link: ${path}`, path);
    }
    // Whoever writes creates the folders on the way. Those of an unplugged drive would hide the real ones later, and what lies on
    // another drive in its place isn't the vault's to delete.
    if (access === "write" || access === "delete") await this.#folders.requireFolder(vaultId);
    return physicalPath;
  }

  protected override describe(virtualPath: string, physicalPath: string): Record<string, string> {
    return { ...super.describe(virtualPath, physicalPath), vaultId: parseVaultPath(virtualPath).vaultId };
  }
}

function parseVaultPath(path: string): { vaultId: string; relativePath: string } {
  const { scheme, vaultId, relativePath } = parseVirtualPath(path);
  if (scheme !== "vault") {
    throw new InvalidPathError(`VaultStorageAdapter can only handle vault:// URIs, got: ${scheme}://`, path);
  }
  if (!vaultId) throw new InvalidPathError(`Vault path must include vault ID: ${path}`, path);
  return { vaultId, relativePath };
}
