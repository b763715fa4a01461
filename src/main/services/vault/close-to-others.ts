import { chmod, lstat } from "node:fs/promises";
import { join } from "node:path";
import { VAULT_DATA_ENTRIES } from "./vault-data-folder.ts";

const FOR_OTHERS = 0o077;
/** What people put there stays as open as they have made it. */
const { inbox: _, ...OWN_ENTRIES } = VAULT_DATA_ENTRIES;

/**
 * Keeps other accounts of the computer out of what the application has put into a vault's folder: earlier versions have let
 * them read there. Never fails, since some drives know no rights of files.
 */
export async function closeToOthers(dataPath: string): Promise<void> {
  const paths = Object.values(OWN_ENTRIES).map((name) => join(dataPath, name));
  await Promise.all(paths.map((path) => closeEntry(path).catch(() => {})));
}

async function closeEntry(path: string): Promise<void> {
  const entry = await lstat(path);
  if (entry.isSymbolicLink() || !(entry.mode & FOR_OTHERS)) return;
  await chmod(path, entry.isDirectory() ? 0o700 : 0o600);
}
