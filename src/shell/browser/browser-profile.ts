import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { waitForPreviousBrowser } from "./previous-browser.ts";

// The titles of our pages tell what somebody reads and asks, also after that was deleted.
const WITHOUT_HISTORY = { history: { saving_disabled: true } };

const FIRST_PREFERENCES = {
  ...WITHOUT_HISTORY,
  // A password manager's or form filler's bubble has no place over our own fields.
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/** Where browsers keep titles and addresses of pages, which hold the words of searches; "Favicons" even without a history. */
const HISTORY_FILES = ["History", "Top Sites", "Shortcuts", "Favicons"].flatMap((name) => [
  name,
  `${name}-journal`,
]);

const DELETION = { recursive: true, force: true, maxRetries: 10 };

export const locateProfile = (userDataFolder: string): string => join(userDataFolder, "browser");

const locateMark = (userDataFolder: string): string => join(userDataFolder, "browser-to-delete");

/** Has the profile folder deleted once no browser uses it any more, or before the next one does. */
export function markProfile(userDataFolder: string): void {
  writeFileSync(locateMark(userDataFolder), "");
}

/** To be called while no browser runs. */
export function deleteMarkedProfile(userDataFolder: string): void {
  if (!existsSync(locateMark(userDataFolder))) return;
  rmSync(locateProfile(userDataFolder), DELETION);
  rmSync(locateMark(userDataFolder));
}

/** What browsers have written down all the same. To be called while none runs. */
export function deleteHistory(userDataFolder: string): void {
  const folder = join(locateProfile(userDataFolder), "Default");
  for (const name of HISTORY_FILES) rmSync(join(folder, name), DELETION);
}

/** Makes the browser's profile folder ready for a start. The caller must be the only user of the user data. */
export async function prepareProfile(userDataFolder: string): Promise<string> {
  const profile = locateProfile(userDataFolder);
  await waitForPreviousBrowser(profile);
  deleteMarkedProfile(userDataFolder);
  mkdirSync(join(profile, "Default"), { recursive: true, mode: 0o700 });
  // Left by a browser that was killed, perhaps on another host, these would hold up the start.
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(join(profile, name), { force: true });
  }
  deleteHistory(userDataFolder);
  const preferences = join(profile, "Default", "Preferences");
  if (existsSync(preferences)) endHistory(preferences);
  else writeFileSync(preferences, JSON.stringify(FIRST_PREFERENCES));
  return profile;
}

/** For the profile of an earlier version. */
function endHistory(path: string): void {
  const preferences = readPreferences(path);
  if (!preferences || preferences.history?.saving_disabled) return;
  const replacement = `${path}.new`;
  writeFileSync(replacement, JSON.stringify({ ...preferences, ...WITHOUT_HISTORY }));
  renameSync(replacement, path);
}

/** Nothing where they are damaged: the browser begins new ones then. */
function readPreferences(path: string): Partial<typeof FIRST_PREFERENCES> | undefined {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return undefined;
  }
}
