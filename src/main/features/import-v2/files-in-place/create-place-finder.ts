import { realpathSync } from "node:fs";
import { isAbsolute, resolve, sep } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { PathBlacklist } from "../../../filesystem/guards/path-blacklist.ts";
import { decodeSystemPath } from "../actions/resolve/decode-system-path.ts";

const SCHEME = "system://";
const OUTSIDE = "The file lies outside of what was imported";
const FIND_ROOT = "SELECT source_uri AS root FROM datastore WHERE _id = ?";

/**
 * Tells where files lie that an import has left in their place. Only those in the imported folder are handed out, and
 * nothing to which a link leads out of it. There can be very many, and the thread has nothing else to do.
 */
export function createPlaceFinder(vault: QueryConnection, datastore: number) {
  // Not by the names of the blocks: those stay when the folder is moved.
  const root = vault.get<{ root: string | null }>(FIND_ROOT, datastore)?.root ?? "";
  let realRoot: string | undefined;
  return (uri: string): string => {
    const path = resolve(decodeSystemPath(uri.slice(SCHEME.length)));
    if (!isAbsolute(root) || !isWithin(path, resolve(root))) throw new Error(OUTSIDE);
    const realPath = realpathSync(path);
    realRoot ??= realpathSync(root);
    if (!isWithin(realPath, realRoot)) throw new Error(OUTSIDE);
    for (const place of new Set([path, realPath])) PathBlacklist.validate(place, "write");
    return realPath;
  };
}

const isWithin = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
