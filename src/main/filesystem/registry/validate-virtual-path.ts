import { InvalidPathError } from "../paths/file-system-errors.ts";
import { normalizeVirtualPath } from "./normalize-virtual-path.ts";

/** Throws an `InvalidPathError` for a path that is malformed or climbs above its root. */
export function validateVirtualPath(path: string): void {
  if (path.includes("\0")) throw new InvalidPathError("Path contains null bytes", path);
  const [, scheme, rest] = /^([a-z]+):\/\/([\s\S]+)$/.exec(path) ?? [];
  if (scheme === undefined || rest === undefined) {
    throw new InvalidPathError(`Invalid URI format: ${path}`, path);
  }
  if (rest.includes("//")) {
    throw new InvalidPathError(`Path contains absolute path injection: ${path}`, path);
  }
  if (climbsAboveStart(belowRoot(scheme, rest))) {
    throw new InvalidPathError(`Path escapes root: ${path} -> ${normalizeVirtualPath(path)}`, path);
  }
}

function belowRoot(scheme: string, rest: string): string {
  if (scheme === "vault") return rest.replace(/^[^/\\]+/, "");
  return scheme === "system" ? rest.replace(/^[a-z]:/i, "") : rest;
}

function climbsAboveStart(path: string): boolean {
  let depth = 0;
  for (const segment of path.split(/[/\\]/)) {
    if (segment === "" || segment === ".") continue;
    depth += segment === ".." ? -1 : 1;
    if (depth < 0) return true;
  }
  return false;
}
