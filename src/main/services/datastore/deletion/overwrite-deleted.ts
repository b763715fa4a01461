import { statSync } from "node:fs";
import { SMALL_FILE_BYTES } from "../../../database/rebuild-room.ts";
import type { RunInVault } from "../../../database/worker/vault-worker.ts";

/** Takes less than a second, for which the end of the application waits. */
const SOME_SPACE = { incrementalPages: 10_000 };

/**
 * Until then, what was deleted can be read in a vault's file. A small one is written anew, as rows that had to make room
 * for others have left copies. Answers false when it was stopped.
 */
export async function overwriteDeleted(
  run: RunInVault,
  databasePath: string,
  isStopped: () => boolean,
): Promise<boolean> {
  if (statSync(databasePath).size >= SMALL_FILE_BYTES) return giveSpaceBack(run, isStopped);
  await run("compactDatabase", { fullVacuum: true });
  return true;
}

/** The same for files of any size, without what has left copies. */
export async function giveSpaceBack(run: RunInVault, isStopped: () => boolean): Promise<boolean> {
  while (!isStopped()) {
    const result = await run("compactDatabase", SOME_SPACE);
    if (!result || !("incrementalReclaimed" in result) || !result.incrementalReclaimed) return true;
  }
  return false;
}
