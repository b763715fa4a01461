import { readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { messageOf } from "../../libs/message-of.ts";

/**
 * Notes that a vault's database has failed its check, which takes too long to be repeated whenever somebody asks. The
 * note holds for this very file: another one in its place is looked at anew. Never fails: on a full disk, the next start
 * checks once more.
 */
export function noteDamage(databasePath: string): void {
  try {
    writeFileSync(notePath(databasePath), identityOf(databasePath));
  } catch (error) {
    console.warn("[VaultDamage] It could not be noted", { databasePath, error: messageOf(error) });
  }
}

export function isKnownToBeDamaged(databasePath: string): boolean {
  try {
    return readFileSync(notePath(databasePath), "utf8") === identityOf(databasePath);
  } catch {
    return false;
  }
}

/** For a file that has passed the check after all. */
export function forgetDamage(databasePath: string): void {
  rmSync(notePath(databasePath), { force: true });
}

function notePath(databasePath: string): string {
  return `${databasePath}.failed-check`;
}

// Opening and closing a database changes its times.
function identityOf(path: string): string {
  const { ino, size } = statSync(path);
  return `${ino} ${size}`;
}
