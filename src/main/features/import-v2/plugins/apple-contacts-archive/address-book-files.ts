import { type Dirent, readdirSync } from "node:fs";
import { join, sep } from "node:path";
import { MACOS_STORE_NAME } from "../../shared/address-book/read-all-macos-contacts.ts";

const BACKUP_DATABASE_NAME = "addressbook.sqlitedb";

export const isMacOSStore = (name: string): boolean => MACOS_STORE_NAME.test(name);
export const isBackupDatabase = (name: string): boolean => name.toLowerCase() === BACKUP_DATABASE_NAME;

export interface FoundAddressBooks {
  /** The folders of a Mac's address books. Each may hold further ones for the accounts below it. */
  readonly macosBaseCandidates: readonly string[];
  readonly backupDbCandidates: readonly string[];
}

export function findAddressBooks(folder: string): FoundAddressBooks {
  const macosBases: string[] = [];
  const backupDbCandidates: string[] = [];
  for (const { path, files } of walkDirectories(folder)) {
    if (files.some(isMacOSStore)) macosBases.push(path, ...findHolderOf(path, folder));
    backupDbCandidates.push(...files.filter(isBackupDatabase).map((name) => join(path, name)));
  }
  return { macosBaseCandidates: selectIndependent(macosBases), backupDbCandidates };
}

/** Each folder with the names of its files. Links are not followed. */
export function* walkDirectories(
  root: string,
  onUnreadable?: (path: string) => void,
): Generator<{ readonly path: string; readonly files: readonly string[] }> {
  const waiting = [root];
  for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) {
    let entries: Dirent[] = [];
    try {
      entries = readdirSync(path, { withFileTypes: true });
    } catch {
      onUnreadable?.(path);
    }
    for (const entry of entries) if (entry.isDirectory()) waiting.push(join(path, entry.name));
    yield { path, files: entries.filter((entry) => entry.isFile()).map(({ name }) => name) };
  }
}

/** An account's store is read with the address book that it belongs to. */
function findHolderOf(path: string, root: string): string[] {
  const end = path.lastIndexOf(`${sep}Sources${sep}`);
  return end >= root.length ? [path.slice(0, end)] : [];
}

/** Leaves out what lies below another one, or it would be read twice. */
function selectIndependent(folders: readonly string[]): string[] {
  const kept: string[] = [];
  for (const folder of folders.toSorted((one, other) => one.length - other.length)) {
    if (!kept.some((each) => folder === each || folder.startsWith(each + sep))) kept.push(folder);
  }
  return kept;
}
