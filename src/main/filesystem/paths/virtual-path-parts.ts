import { dirname, join, posix } from "node:path";
import { toSystemPath } from "../worker/system-path.ts";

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
    return toSystemPath(parentOnMachine(path.slice("system://".length)));
  }
  return dirname(path);
}

/** A virtual or physical path with further segments below it. The scheme stays. */
export function joinVirtualPath(base: string, ...segments: readonly string[]): string {
  const vault = VAULT_PATH.exec(base);
  if (vault) {
    const path = joinSlashed(toSlashes(vault[2] ?? ""), segments);
    return `vault://${vault[1]}/${path.replace(/^\//, "")}`;
  }
  if (base.startsWith("app://")) {
    return `app://${joinSlashed(toSlashes(base.slice("app://".length)), segments)}`;
  }
  if (base.startsWith("system://")) {
    const rest = slashedOnMachine(base.slice("system://".length));
    // Joining would take one of the two slashes that begin a network path.
    return toSystemPath(`${rest.startsWith("//") ? "/" : ""}${joinSlashed(rest, segments)}`);
  }
  return join(base, ...segments);
}

function joinSlashed(rest: string, segments: readonly string[]): string {
  const joined = posix.join(rest, ...segments.map(toSlashes));
  return joined === "." ? "" : joined;
}

function parentOnMachine(path: string): string {
  // "C:" would be the folder in which some program happens to work.
  return posix.dirname(slashedOnMachine(path)).replace(/^(\/?[a-z]:)$/i, "$1/");
}

/** Only Windows separates folders by backslashes. Elsewhere, they are part of a name. */
function slashedOnMachine(path: string): string {
  return /^(?:\/?[a-z]:|\\\\)/i.test(path) ? toSlashes(path) : path;
}

function toSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
