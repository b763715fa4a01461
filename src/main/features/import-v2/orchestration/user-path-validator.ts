import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { withoutImportableAppData } from "../shared/importable-app-data.ts";

const SYSTEM_BLACKLIST = [
  "/System",
  "/usr",
  "/bin",
  "/sbin",
  "/etc",
  "/var/log",
  "/var/db",
  "/var/root",
  "/private/etc",
  "/private/var/log",
  "/private/var/db",
  "/private/var/root",
  "C:\\Windows",
  "C:\\Program Files",
  "C:\\Program Files (x86)",
  "C:\\ProgramData",
  "C:\\System Volume Information",
  "/boot",
  "/dev",
  "/proc",
  "/sys",
  "/run",
];

const SENSITIVE_USER_PATHS = [".ssh", "Library/Keychains", "AppData/Roaming", ".aws", ".gnupg", ".docker"];

/** Linux mounts the drives there that the user plugs in, and those that GNOME reaches through the network. */
const MOUNTED_DRIVES = /^\/run\/(?:media|user\/[^/]+\/gvfs)(?:\/|$)/;

/** Opera keeps its bookmarks there, beside passwords: an import of all files of a folder still leaves these out. */
const WAY_TO_OPERA = /AppData\/Roaming(?=\/Opera Software(?:\/|$))/gi;

/** Keeps imports away from what belongs to the system and from the user's keys. */
export const UserPathValidator = {
  /** Gives the absolute path. Fails for a path that is not to be imported or does not exist. */
  validateUserPath(userPath: string): string {
    const [decodedPath, literalPath] = UserPathValidator.refuseDeniedPath(userPath);
    // A file can be called "a%20b.txt".
    const found = [literalPath, decodedPath].find(existsSync);
    if (found === undefined) throw new Error(`Import source not found: ${decodedPath}`);
    return found;
  },

  /** Fails for a path that is not to be imported, whether it exists or not. Gives all that it can mean. */
  refuseDeniedPath(userPath: string): readonly [decodedPath: string, literalPath: string] {
    const paths = [resolve(decodePercents(userPath)), resolve(userPath)] as const;
    for (const path of paths) {
      refuseSystemPath(path);
      refuseSensitivePath(path);
    }
    return paths;
  },

  /** The paths may be physical or virtual, but both of the same kind. */
  isPathWithinScope(targetPath: string, scopeBasePath: string, allowDescendants: boolean): boolean {
    const target = withSlashes(targetPath);
    const base = withSlashes(scopeBasePath);
    return target === base || (allowDescendants && target.startsWith(base.endsWith("/") ? base : `${base}/`));
  },

  validateNoTraversal(path: string): void {
    const slashed = withSlashes(path);
    if (slashed.includes("../") || slashed.includes("/..")) {
      throw new Error(`Path traversal not allowed: ${path}`);
    }
    if (/%2e%2e/i.test(path)) throw new Error(`Encoded path traversal not allowed: ${path}`);
  },
};

function refuseSystemPath(path: string): void {
  const slashed = withSlashes(path);
  if (MOUNTED_DRIVES.test(slashed)) return;
  const entry = SYSTEM_BLACKLIST.find((each) => UserPathValidator.isPathWithinScope(slashed, each, true));
  if (entry) throw new Error(`Access denied: Cannot import from system directory: ${entry}`);
}

function refuseSensitivePath(path: string): void {
  const slashed = withoutImportableAppData(withSlashes(path)).replaceAll(WAY_TO_OPERA, "");
  const fragment = SENSITIVE_USER_PATHS.find((each) => slashed.includes(each));
  if (fragment) throw new Error(`Access denied: Cannot import from sensitive directory: ${fragment}`);
}

/** A "%" can also stand for itself. */
function decodePercents(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
