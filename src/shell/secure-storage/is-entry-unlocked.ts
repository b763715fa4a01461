import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { KEYRING_ENTRY } from "./keyring-entry.ts";

const ANSWERED_WITHIN_MS = 5_000;

const ATTRIBUTES = Object.entries(KEYRING_ENTRY).flat().join(",");
const SEARCH = [
  "--session",
  "--print-reply",
  `--reply-timeout=${ANSWERED_WITHIN_MS}`,
  "--dest=org.freedesktop.secrets",
  "/org/freedesktop/secrets",
  "org.freedesktop.Secret.Service.SearchItems",
  `dict:string:string:${ATTRIBUTES}`,
];

/**
 * Whether the keyring of a Linux desktop gives our entry without asking the user for a password. It is only searched, which
 * asks nobody either. A keyring that can't be searched, or has no such entry yet, counts as locked.
 */
export async function isEntryUnlocked(): Promise<boolean> {
  try {
    const { stdout } = await promisify(execFile)("dbus-send", SEARCH, { timeout: 2 * ANSWERED_WITHIN_MS });
    // The answer has two lists: entries that can be read, then locked ones.
    const [unlocked = ""] = stdout.split("]");
    return unlocked.includes("object path");
  } catch {
    return false;
  }
}
