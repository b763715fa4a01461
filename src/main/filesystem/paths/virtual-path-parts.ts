import { dirname, join, posix } from "node:path";

const VAULT_PATH = /^vault:\/\/([^/]+)(?:\/(.*))?$/s;

/** The folder of a virtual or physical path. The scheme stays, and no path climbs above its vault. */
export function dirnameVirtualPath(path: string): string {
  const vault = VAULT_PATH.exec(path);
  if (vault) {
    const parent = posix.dirname(`/${toSlashes(vault[2] ?? "")}`);
    return parent === "/" ? `vault://${vault[1]}` : `vault://${vault[1]}${parent}`;
  }
  if (path.startsWith("app://")) {
    const parent = posix.dirname(toSlashes(path.slice("app://".length)));
    return parent === "/" || parent === "." ? "app://" : `app://${parent}`;
  }
  if (path.startsWith("system://")) {
    return `system://${parentOnMachine(path.slice("system://".length))}`;
  }
  return dirname(path);
}

/** A virtual or physical path with further segments below it. The scheme stays. */
export function joinVirtualPath(base: string, ...segments: readonly string[]): string {
  const vault = VAULT_PATH.exec(base);
  if (vault) return `vault://${vault[1]}/${joinSlashed(vault[2], segments).replace(/^\//, "")}`;
  const [, scheme, rest] = /^(app|system):\/\/(.*)$/s.exec(base) ?? [];
  return scheme ? `${scheme}://${joinSlashed(rest, segments)}` : join(base, ...segments);
}

function joinSlashed(rest = "", segments: readonly string[]): string {
  const joined = posix.join(toSlashes(rest), ...segments.map(toSlashes));
  return joined === "." ? "" : joined;
}

// Only Windows separates folders by backslashes, and only there does "C:" differ from "C:/".
function parentOnMachine(path: string): string {
  if (!/^\/?[a-z]:/i.test(path)) return posix.dirname(path);
  return posix.dirname(toSlashes(path)).replace(/:$/, ":/");
}

function toSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
