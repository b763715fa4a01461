import { toSystemPath } from "../worker/system-path.ts";
import { InvalidPathError } from "./file-system-errors.ts";

export type VirtualPathScheme = "vault" | "app" | "system";

export interface ParsedVirtualPath {
  readonly scheme: VirtualPathScheme;
  /**
   * Present for the vault scheme alone.
   */
  readonly vaultId?: string;
  /**
   * Empty for the root of a vault. For the system scheme it is an absolute path, such as "/tmp/a"
   * or "C:/Users/a".
   */
  readonly relativePath: string;
  readonly originalPath: string;
}

const VIRTUAL_PATH = /^([a-z]+):\/\/(.+)$/;
const DRIVE = /^[a-z]:/i;

export function parseVirtualPath(path: string): ParsedVirtualPath {
  const [, scheme, rest] = VIRTUAL_PATH.exec(path) ?? [];
  if (scheme === undefined || rest === undefined) {
    const expected = "Expected URI scheme (e.g., vault://, app://, system://)";
    throw new InvalidPathError(`Invalid virtual path format. ${expected}: ${path}`, path);
  }
  switch (scheme) {
    case "vault":
      return { scheme, ...splitVaultPath(rest, path), originalPath: path };
    case "app":
      return { scheme, relativePath: rest, originalPath: path };
    case "system":
      return { scheme, relativePath: toAbsolutePath(rest), originalPath: path };
    default:
      throw new InvalidPathError(
        `Unknown URI scheme: ${scheme}. Expected 'vault', 'app', or 'system'.`,
        path,
      );
  }
}

function splitVaultPath(rest: string, path: string) {
  // Both "vault-1" and "vault-1/" give an empty relative path, while "/x" has no ID before its
  // slash and fails.
  const [, vaultId, relativePath = ""] = /^([^/]+)(?:\/(.*))?$/.exec(rest) ?? [];
  if (vaultId === undefined) {
    throw new InvalidPathError("Vault path must include vault ID: vault://vault-id/path", path);
  }
  return { vaultId, relativePath };
}

// A backslash is an ordinary letter of a POSIX name, so only drive paths have theirs turned.
function toAbsolutePath(path: string): string {
  if (DRIVE.test(path)) return path.replaceAll("\\", "/");
  return path.startsWith("/") ? path : `/${path}`;
}

export function getVirtualPathScheme(path: string): VirtualPathScheme {
  return parseVirtualPath(path).scheme;
}

export function isValidVaultId(vaultId: string): boolean {
  return /^vault-[a-z0-9-]+$/i.test(vaultId);
}

export function buildVaultUri(vaultId: string, relativePath = ""): string {
  if (!isValidVaultId(vaultId)) throw new InvalidPathError(`Invalid vault ID format: ${vaultId}`);
  return relativePath ? `vault://${vaultId}/${toRelativePath(relativePath)}` : `vault://${vaultId}`;
}

/** @uncalled For the application's own files, as `buildVaultUri` for those of a vault. */
export function buildAppUri(relativePath: string): string {
  return `app://${toRelativePath(relativePath)}`;
}

/** @uncalled For the computer's files, as `buildVaultUri` for those of a vault. */
export function buildSystemUri(absolutePath: string): string {
  // The slashes are turned before the leading one is looked for, so "\\Users\\a" counts as
  // absolute and becomes "/Users/a".
  return toSystemPath(toAbsolutePath(absolutePath.replaceAll("\\", "/")));
}

function toRelativePath(path: string): string {
  return path.replaceAll("\\", "/").replace(/^\//, "");
}
