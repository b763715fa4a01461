import { realpathSync } from "node:fs";
import { resolve, sep } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { PathBlacklist } from "../../../filesystem/guards/path-blacklist.ts";
import { decodeSystemPath } from "../actions/resolve/decode-system-path.ts";

const SCHEME = "system://";
const UID_SCHEME = "filesystem:";
const OUTSIDE = "The file lies outside of what was imported";
const FIND_ROOTS = "SELECT source_uid FROM block WHERE datastore = ? AND container IS NULL";

/**
 * Tells where files lie that an import has left in their place. Only those in the imported folder are handed out, and
 * nothing to which a link leads out of it. There can be very many, and the thread has nothing else to do.
 */
export function createPlaceFinder(vault: QueryConnection, datastore: number) {
  const roots = vault
    .all<{ source_uid: string }>(FIND_ROOTS, datastore)
    .filter(({ source_uid: uid }) => uid.startsWith(UID_SCHEME))
    .map(({ source_uid: uid }) => resolve(uid.slice(UID_SCHEME.length)));
  const realRoots = new Map<string, string>();
  const findRealRoot = (root: string) => {
    const found = realRoots.get(root) ?? realpathSync(root);
    realRoots.set(root, found);
    return found;
  };
  return (uri: string): string => {
    const path = resolve(decodeSystemPath(uri.slice(SCHEME.length)));
    const root = roots.find((folder) => isWithin(path, folder));
    if (root === undefined) throw new Error(OUTSIDE);
    const realPath = realpathSync(path);
    if (!isWithin(realPath, findRealRoot(root))) throw new Error(OUTSIDE);
    for (const place of new Set([path, realPath])) PathBlacklist.validate(place, "write");
    return realPath;
  };
}

const isWithin = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
