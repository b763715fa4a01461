import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { waitForPreviousBrowser } from "./previous-browser.ts";

// A password manager's or form filler's bubble has no place over our own fields.
const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
};

/** Makes the browser's profile folder ready for a start. The caller must be the only user of the user data. */
export async function prepareProfile(userDataFolder: string): Promise<string> {
  const profile = join(userDataFolder, "browser");
  await waitForPreviousBrowser(profile);
  mkdirSync(join(profile, "Default"), { recursive: true, mode: 0o700 });
  // Left by a browser that was killed, perhaps on another host, these would hold up the start.
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"]) {
    rmSync(join(profile, name), { force: true });
  }
  const preferences = join(profile, "Default", "Preferences");
  if (!existsSync(preferences)) writeFileSync(preferences, JSON.stringify(FIRST_PREFERENCES));
  return profile;
}
