import { stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { eventPackageDir, listEventSequences } from "./event-folders.ts";
import { BLOCKS_CSV_FILENAME, BLOCKS_DIFF_CSV_FILENAME } from "./event-package.ts";
import { isCommittedEvent } from "./is-committed-event.ts";

/** The folder of a datastore's last committed event. One that has lost its blocks is as good as none. */
export async function findNewestPackage(datastoreDir: string): Promise<string | undefined> {
  for await (const sequence of listWholePackages(datastoreDir))
    return eventPackageDir(datastoreDir, sequence);
  return undefined;
}

/** The numbers of the events whose packages are there, the newest first. */
export async function* listWholePackages(datastoreDir: string): AsyncGenerator<number> {
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (await isWholePackage(datastoreDir, sequence)) yield sequence;
  }
}

/**
 * Whether the newest event that the vault knows of has left the newest package. It has not when that package is lost,
 * or when the vault's database was put back from an older copy.
 */
export async function hasNewestPackage(datastoreDir: string, newestEventSequence: number): Promise<boolean> {
  const folder = await findNewestPackage(datastoreDir);
  return folder !== undefined && Number(basename(folder)) === newestEventSequence;
}

export async function isWholePackage(datastoreDir: string, eventSequence: number): Promise<boolean> {
  const folder = eventPackageDir(datastoreDir, eventSequence);
  return (
    (await isCommittedEvent(datastoreDir, eventSequence)) &&
    (await hasSnapshot(datastoreDir, eventSequence)) &&
    (await pathExists(join(folder, BLOCKS_DIFF_CSV_FILENAME)))
  );
}

/** Whether there is still a file with the blocks that the event left. One without any text is none. */
export async function hasSnapshot(datastoreDir: string, eventSequence: number): Promise<boolean> {
  const path = join(eventPackageDir(datastoreDir, eventSequence), BLOCKS_CSV_FILENAME);
  return stat(path).then(
    ({ size }) => size > 0,
    (error) => {
      if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return false;
      throw error;
    },
  );
}
