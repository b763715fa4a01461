import { InvalidPathError } from "../paths/file-system-errors.ts";
import { isNetworkPath, normalizeVirtualPath } from "./normalize-virtual-path.ts";

/** The computer and what it shares. */
const NETWORK_ROOT = /^\/\/[^/\\]+\/[^/\\]+/;

/** Throws an `InvalidPathError` for a path that is malformed or climbs above its root. */
export function validateVirtualPath(path: string, platform = process.platform): void {
  if (path.includes("\0")) throw new InvalidPathError("Path contains null bytes", path);
  const [, scheme, rest] = /^([a-z]+):\/\/([\s\S]+)$/.exec(path) ?? [];
  if (scheme === undefined || rest === undefined) {
    throw new InvalidPathError(`Invalid URI format: ${path}`, path);
  }
  const isOnNetwork = scheme === "system" && isNetworkPath(rest, platform);
  // The search skips the two slashes that begin a network path. Any later pair is refused there
  // too.
  if (rest.includes("//", isOnNetwork ? 2 : 0)) {
    throw new InvalidPathError(`Path contains absolute path injection: ${path}`, path);
  }
  if (climbsAboveStart(isOnNetwork ? rest.replace(NETWORK_ROOT, "") : belowRoot(scheme, rest))) {
    throw new InvalidPathError(`Path escapes root: ${path} -> ${normalizeVirtualPath(path, platform)}`, path);
  }
}

/**
 * Cuts off the vault ID or drive, which would otherwise count as a folder and allow one ".." too
 * many.
 */
function belowRoot(scheme: string, rest: string): string {
  if (scheme === "vault") return rest.replace(/^[^/\\]+/, "");
  return scheme === "system" ? rest.replace(/^[a-z]:/i, "") : rest;
}

function climbsAboveStart(path: string): boolean {
  let depth = 0;
  for (const segment of path.split(/[/\\]/)) {
    if (segment === "" || segment === ".") continue;
    depth += segment === ".." ? -1 : 1;
    // The depth at the end is not enough: "../a" ends at 0 but has been above the start.
    if (depth < 0) return true;
  }
  return false;
}
