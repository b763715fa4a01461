import { sep } from "node:path";

const SCHEME = "system://";

/** The physical path of "system:///home/a" and, on Windows, of "system://C:/a" and "system:///C:/a". */
export function fromSystemPath(path: string): string {
  const rest = path.slice(SCHEME.length);
  const drivePath = /^\/?([a-z]:.*)$/is.exec(rest)?.[1];
  if (drivePath !== undefined && sep === "\\") return toPlatformSeparators(drivePath);
  return toPlatformSeparators(rest.startsWith("/") ? rest : `/${rest}`);
}

export function toSystemPath(physicalPath: string): string {
  const slashed = physicalPath.split(sep).join("/");
  return SCHEME + slashed;
}

export function toPlatformSeparators(path: string): string {
  return path.replaceAll("/", sep);
}
