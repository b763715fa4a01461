import { posix, win32 } from "node:path";

/** Resolves "." and ".." segments and repeated separators. A text that is no virtual path stays as it is. */
export function normalizeVirtualPath(path: string): string {
  const [, scheme, rest] = /^([a-z]+):\/\/([\s\S]*)$/.exec(path) ?? [];
  if (scheme === undefined || rest === undefined) return path;
  if (scheme === "system") return `system://${normalizeSystemPath(rest)}`;

  const slashed = rest.replaceAll("\\", "/");
  if (scheme !== "vault" || slashed === "" || slashed.startsWith("/")) {
    return `${scheme}://${posix.normalize(`/${slashed}`).slice(1)}`;
  }
  const [vaultId] = slashed.split("/", 1);
  return `vault://${vaultId}${posix.normalize(slashed.slice(vaultId!.length) || "/")}`;
}

function normalizeSystemPath(path: string): string {
  const normalized = /^[a-z]:/i.test(path)
    ? win32.normalize(path).replaceAll("\\", "/")
    : posix.normalize(path);
  // Both write "." for the place where they stand.
  return normalized.replace(/^([a-z]:)?\.\/?$/i, "$1");
}
