import { realpathSync } from "node:fs";
import { isAbsolute, join, resolve, sep } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { PathBlacklist } from "../../../filesystem/guards/path-blacklist.ts";
import { decodeSystemPath } from "../actions/resolve/decode-system-path.ts";
import { FIND_ROOT_UID } from "../plugins/filesystem/earlier-import.ts";

const SCHEME = "system://";
const UID_SCHEME = "filesystem:";
const OUTSIDE = "The file lies outside of what was imported";
const FIND_ROOT = "SELECT source_uri AS root FROM datastore WHERE _id = ?";

/**
 * Tells where files lie that an import has left in their place. Only those in the imported folder are handed out, and
 * nothing to which a link leads out of it. There can be very many, and the thread has nothing else to do.
 */
export function createPlaceFinder(vault: QueryConnection, datastore: number) {
  const source = vault.get<{ root: string | null }>(FIND_ROOT, datastore)?.root ?? "";
  const root = isAbsolute(source) ? resolve(source) : undefined;
  const firstUid = vault.get<{ uid: string }>(FIND_ROOT_UID, datastore)?.uid;
  const firstRoot = firstUid && resolve(firstUid.slice(UID_SCHEME.length));
  let realRoot: string | undefined;
  return (uri: string): string => {
    let path = resolve(decodeSystemPath(uri.slice(SCHEME.length)));
    if (root === undefined) throw new Error(OUTSIDE);
    // Whoever goes back to a state from before the folder was moved has the paths from there.
    if (firstRoot && !isWithin(path, root) && isWithin(path, firstRoot))
      path = join(root, path.slice(firstRoot.length));
    if (!isWithin(path, root)) throw new Error(OUTSIDE);
    const realPath = realpathSync(path);
    realRoot ??= realpathSync(root);
    if (!isWithin(realPath, realRoot)) throw new Error(OUTSIDE);
    for (const place of new Set([path, realPath])) PathBlacklist.validate(place, "write");
    return realPath;
  };
}

const isWithin = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
