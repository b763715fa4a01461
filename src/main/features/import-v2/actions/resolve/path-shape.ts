import { posix } from "node:path";

export type PathShape = "relative" | "posix" | "windows-drive" | "windows-unc";

export function shapeOfPath(path: string): PathShape {
  if (/^[a-z]:\//i.test(path)) return "windows-drive";
  if (path.startsWith("//")) return "windows-unc";
  return path.startsWith("/") ? "posix" : "relative";
}

/** Whether this machine can have a file of such a path. */
export function isNativeShape(shape: PathShape, platform: NodeJS.Platform): boolean {
  return platform === "win32" ? shape === "windows-drive" || shape === "windows-unc" : shape === "posix";
}

/** Writes separators as slashes. In the paths of other systems than Windows a backslash belongs to a name. */
export function toSlashes(path: string, platform: NodeJS.Platform): string {
  return platform !== "win32" && shapeOfPath(path) === "posix" ? path : path.replaceAll("\\", "/");
}

/** Resolves "." and "..", which never lead out of a drive or a network share. */
export function normalizeResolvePath(path: string, platform: NodeJS.Platform): string {
  const slashed = toSlashes(path, platform);
  const [, start = "", rest = slashed] = /^(\/\/[^/]+\/[^/]+|[a-z]:)(.*)$/is.exec(slashed) ?? [];
  if (!start) return withoutLastSlash(posix.normalize(slashed));
  const normalized = posix.normalize(`/${rest}`);
  return start.startsWith("//")
    ? start + normalized.replace(/\/$/, "")
    : start + withoutLastSlash(normalized);
}

function withoutLastSlash(path: string): string {
  return path.length > 1 ? path.replace(/\/$/, "") : path;
}
