import { basename, join } from "node:path";
import { pathExists } from "../../../libs/path-exists.ts";
import { eventPackageDir, listEventSequences } from "./event-folders.ts";
import { BLOCKS_CSV_FILENAME, BLOCKS_DIFF_CSV_FILENAME } from "./event-package.ts";
import { isCommittedEvent } from "./is-committed-event.ts";

/** The folder of a datastore's last committed event. One that has lost its blocks is as good as none. */
export async function findNewestPackage(datastoreDir: string): Promise<string | undefined> {
  for (const sequence of (await listEventSequences(datastoreDir)).toReversed()) {
    if (await isWholePackage(datastoreDir, sequence)) return eventPackageDir(datastoreDir, sequence);
  }
  return undefined;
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
    (await pathExists(join(folder, BLOCKS_CSV_FILENAME))) &&
    (await pathExists(join(folder, BLOCKS_DIFF_CSV_FILENAME)))
  );
}
