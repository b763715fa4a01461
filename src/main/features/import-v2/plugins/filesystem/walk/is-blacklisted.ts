import { PathBlacklist } from "../../../../../filesystem/guards/path-blacklist.ts";
import { VAULT_DATA_ENTRIES } from "../../../../../services/vault/vault-data-folder.ts";
import { withoutImportableAppData } from "../../../shared/importable-app-data.ts";

/** Keys and passwords lie in folders of these names, in whoever's home folder. */
const CREDENTIALS =
  /(?:^|\/)(?:\.ssh|\.gnupg|\.aws|\.docker|\.password-store|Library\/Keychains|AppData\/Roaming)(?:\/|$)/i;

const NO_ENTRIES: ReadonlySet<string> = new Set();
const OF_VAULTS: ReadonlySet<string> = new Set(Object.values(VAULT_DATA_ENTRIES));

let systemFolders: readonly string[] | undefined;

/** Whether no import ever reads this: credentials, and what belongs to the operating system. */
export function isBlacklisted(path: string): boolean {
  // Only an absolute path can be one of the system's: a project may well have a folder "bin".
  systemFolders ??= PathBlacklist.compilePatterns().map(({ prepared }) => `${prepared.toLowerCase()}/`);
  const folder = `${path.toLowerCase()}/`;
  const holdsCredentials = CREDENTIALS.test(path) && CREDENTIALS.test(withoutImportableAppData(path));
  return holdsCredentials || systemFolders.some((each) => folder.startsWith(each));
}

/** Which of a folder's entries are the application's own. Each import changes them, and would have to bring them anew. */
export function findApplicationEntries(names: readonly string[]): ReadonlySet<string> {
  if (names.includes("vaults-data") && names.includes("config")) return new Set(names);
  return names.includes(VAULT_DATA_ENTRIES.manifest) ? OF_VAULTS : NO_ENTRIES;
}
