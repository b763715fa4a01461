/*
 * Turns a virtual path into the absolute physical folder to watch, or throws an error that tells
 * the caller what to correct. The scheme, the vault and the storage provider are checked in this
 * order before the provider is asked for the path, and the root of the file system is refused at
 * the end.
 */
import { dirname, resolve } from "node:path";
import { parseVirtualPath } from "../paths/path-parser.ts";
import type { VFS } from "../registry/vfs.ts";
import type { VaultService } from "../vaults/vault-service.ts";

const WATCHABLE_PATH = /^(?:vault:\/\/[^/]|app:\/\/|system:\/\/)/;

/** The physical folder behind a virtual path that somebody wants to watch. */
export async function locateWatchedFolder(
  virtualPath: string,
  vfs: Pick<VFS, "getProvider">,
  vaults: Pick<VaultService, "getVault" | "getVaultIds">,
): Promise<string> {
  if (!WATCHABLE_PATH.test(virtualPath)) {
    const [scheme] = virtualPath.split("://", 1);
    throw new Error(
      `Unsupported scheme for watching: ${scheme}. Supported schemes: vault://, app://, system://. ` +
        "Example: watcher.watch('vault://vault-123/')",
    );
  }
  // A root may be written as its bare scheme, which is no path yet.
  const path = virtualPath.endsWith("://") ? `${virtualPath}/` : virtualPath;
  const { scheme, vaultId } = parseVirtualPath(path);
  if (vaultId && !(await vaults.getVault(vaultId))) {
    const known = (await vaults.getVaultIds()).join(", ");
    throw new Error(
      `Vault '${vaultId}' not found. Available vaults: ${known}. ` +
        "Ensure vault is registered via VaultService.createVault() before watching.",
    );
  }
  const provider = vfs.getProvider(scheme);
  if (!provider) throw new Error(`${scheme === "app" ? "App" : scheme} storage provider not registered`);
  const folder = resolve(await provider.getPhysicalPath(path));
  // Only a root is its own parent, which covers "/" as well as a drive such as "C:\".
  if (scheme === "system" && folder === dirname(folder)) {
    throw new Error(
      "Watching system root (/) is not allowed for security reasons. " +
        "Please specify a subdirectory (e.g., system:///var/log/)",
    );
  }
  return folder;
}
