import { resolve, sep } from "node:path";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { decodeSystemPath } from "../../../features/import-v2/actions/resolve/decode-system-path.ts";
import { PathBlacklist } from "../../../filesystem/guards/path-blacklist.ts";
import { SymlinkValidator } from "../../../filesystem/guards/symlink-validator.ts";

const SCHEME = "system://";
const UID_SCHEME = "filesystem:";
const FIND_ROOTS = "SELECT source_uid FROM block WHERE datastore = ? AND container IS NULL";

/** Tells where files lie that an import has left in their place. Only those in the imported folder are handed out. */
export function createPlaceFinder(vault: QueryConnection, datastore: number) {
  const roots = vault
    .all<{ source_uid: string }>(FIND_ROOTS, datastore)
    .filter(({ source_uid: uid }) => uid.startsWith(UID_SCHEME))
    .map(({ source_uid: uid }) => resolve(uid.slice(UID_SCHEME.length)));
  return async (uri: string): Promise<string> => {
    // Resolved before it is compared, so that ".." can't feign a place in the folder:
    // /a/notes/../x.md becomes /a/x.md.
    const path = resolve(decodeSystemPath(uri.slice(SCHEME.length)));
    // The separator belongs to the comparison: /a/notes takes in /a/notes/x.md but not
    // /a/notes-old/x.md.
    const root = roots.find((folder) => path === folder || path.startsWith(folder + sep));
    if (root === undefined) throw new Error("The file lies outside of what was imported");
    PathBlacklist.validate(path, "write");
    await SymlinkValidator.validatePathComponents(path, root);
    return path;
  };
}
