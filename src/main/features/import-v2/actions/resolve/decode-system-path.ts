import { toSlashes } from "./path-shape.ts";

export interface SystemPathOptions {
  readonly datastoreRoot?: string;
  readonly platform?: NodeJS.Platform;
}

/** The path that stands behind "system://". A drive has a slash before it there, and a network share has none. */
export function decodeSystemPath(
  encoded: string,
  { datastoreRoot = "", platform = process.platform }: SystemPathOptions = {},
): string {
  const path = toSlashes(encoded, platform);
  const [, slash, drive, rest] = /^(\/?)([a-z]:)(\/.*)?$/is.exec(path) ?? [];
  if (!drive) return path.startsWith("/") ? path : `//${path}`;
  const drivePath = drive + (rest ?? "/");
  if (!slash) return drivePath;
  // Elsewhere than on Windows, a folder can be called "C:".
  const [, rootSlash] = /^(\/?)[a-z]:(?:\/|$)/i.exec(datastoreRoot.replaceAll("\\", "/")) ?? [];
  const isDrive = rootSlash === undefined ? platform === "win32" : rootSlash === "";
  return isDrive ? drivePath : path;
}
