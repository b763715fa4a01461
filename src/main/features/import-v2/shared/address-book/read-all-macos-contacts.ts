import { readdirSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AppleContact } from "./apple-contact.ts";
import { readMacOSContacts } from "./read-macos-contacts.ts";

/** The number is that of the store's version. */
export const MACOS_STORE_NAME = /^AddressBook-v(\d+)\.abcddb$/i;

export interface MacOSContacts {
  readonly contacts: AppleContact[];
  /** How many stores could be read. */
  readonly sourcesRead: number;
  /** One text for each store that could not. */
  readonly errors: string[];
}

/** The contacts of all accounts of a Mac's address book. What can't be read costs only itself. */
export function readAllMacOSContacts(baseFolder: string): MacOSContacts {
  const contacts: AppleContact[][] = [];
  const errors: string[] = [];
  const stores = discoverAddressBookPaths(baseFolder);
  for (const store of stores) {
    try {
      contacts.push(readMacOSContacts(store));
    } catch (error) {
      errors.push(`Failed to read ${store}: ${messageOf(error)}`);
    }
  }
  return { contacts: contacts.flat(), sourcesRead: stores.length - errors.length, errors };
}

/** The folder has a store of its own, and one for each account below `Sources`. */
export function discoverAddressBookPaths(baseFolder: string): string[] {
  const sources = join(baseFolder, "Sources");
  const accounts = listFolder(sources).filter((entry) => entry.isDirectory());
  return [baseFolder, ...accounts.map(({ name }) => join(sources, name))].flatMap(
    (folder) => resolveHighestVersion(folder) ?? [],
  );
}

/** Upgrades of the system leave the stores of earlier versions behind. */
function resolveHighestVersion(folder: string): string | undefined {
  const versionOf = (name: string) => Number(MACOS_STORE_NAME.exec(name)?.[1] ?? -1);
  const [newest] = listFolder(folder)
    .filter((entry) => entry.isFile() && MACOS_STORE_NAME.test(entry.name))
    .sort((one, other) => versionOf(other.name) - versionOf(one.name));
  return newest && join(folder, newest.name);
}

function listFolder(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
