import { posix, win32 } from "node:path";
import { toSystemPath } from "../worker/system-path.ts";

/** Resolves "." and ".." segments and repeated separators. A text that is no virtual path stays as it is. */
export function normalizeVirtualPath(path: string, platform = process.platform): string {
  const [, scheme, rest] = /^([a-z]+):\/\/([\s\S]*)$/.exec(path) ?? [];
  if (scheme === undefined || rest === undefined) return path;
  if (scheme === "system") return toSystemPath(normalizeSystemPath(rest, platform));

  const slashed = rest.replaceAll("\\", "/");
  if (scheme !== "vault" || slashed === "" || slashed.startsWith("/")) {
    return `${scheme}://${posix.normalize(`/${slashed}`).slice(1)}`;
  }
  const [vaultId] = slashed.split("/", 1);
  return `vault://${vaultId}${posix.normalize(slashed.slice(vaultId!.length) || "/")}`;
}

/** Whether it names what another computer shares, as Windows does: "//nas/home/Vault". With "." or "?", it would be a device. */
export function isNetworkPath(path: string, platform: NodeJS.Platform): boolean {
  return platform === "win32" && /^\/\/(?![.?]+\/)[^/\\]+\/[^/\\]/.test(path);
}

function normalizeSystemPath(path: string, platform: NodeJS.Platform): string {
  const isOfWindows = /^[a-z]:/i.test(path) || isNetworkPath(path, platform);
  const normalized = isOfWindows ? win32.normalize(path).replaceAll("\\", "/") : posix.normalize(path);
  // Both write "." for the place where they stand.
  return normalized.replace(/^([a-z]:)?\.\/?$/i, "$1");
}
