/*
 * Measures and deletes the data folder inside an event's package. Deletion goes in two steps: the
 * folder is first renamed to a doomed name next to it, then removed, so the archive is gone for
 * hasDataArchive before the first file is deleted.
 */
import { randomUUID } from "node:crypto";
import { lstat, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { eventDataDir, eventPackageDir, listFolder } from "./event-folders.ts";

/**
 * Also how a later call recognizes what an interrupted deletion left, so a changed prefix would
 * leave older remains lying there.
 */
const DOOMED_PREFIX = ".data.tail-pruning-";
const FILES_AT_ONCE = 32;

export function hasDataArchive(datastoreDir: string, eventSequence: number): Promise<boolean> {
  return pathExists(eventDataDir(datastoreDir, eventSequence));
}

export function getDataArchiveBytes(datastoreDir: string, eventSequence: number): Promise<number> {
  return directorySizeBytes(eventDataDir(datastoreDir, eventSequence));
}

/** Deletes the archive of an event's source. After an interruption, the next call finishes what was begun. */
export async function reclaimDataArchive(datastoreDir: string, eventSequence: number): Promise<void> {
  const packageDir = eventPackageDir(datastoreDir, eventSequence);
  // Comes before the check for an archive, since after an interruption there may be remains but no
  // data folder any more.
  for (const name of await listFolder(packageDir)) {
    if (name.startsWith(DOOMED_PREFIX)) await removeFolder(join(packageDir, name));
  }
  if (!(await hasDataArchive(datastoreDir, eventSequence))) return;
  // Nobody shall find half an archive.
  const doomed = join(packageDir, `${DOOMED_PREFIX}${randomUUID()}`);
  await rename(eventDataDir(datastoreDir, eventSequence), doomed);
  await removeFolder(doomed);
}

/** What the files below a folder hold. Links count nothing, and neither does a folder that is missing. */
export async function directorySizeBytes(folder: string): Promise<number> {
  // Only a missing folder counts as empty; other errors, such as a denied one, reach the caller.
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (hasErrorCode(error, "ENOENT")) return [];
    throw error;
  });
  const files = entries.filter((entry) => entry.isFile());
  const sizes = await mapConcurrently(
    files,
    FILES_AT_ONCE,
    async ({ name }) => (await lstat(join(folder, name))).size,
  );
  let total = sizes.reduce((sum, size) => sum + size, 0);
  // Subfolders are walked one after another, so the limit on files at once holds for the whole
  // tree.
  for (const entry of entries) {
    if (entry.isDirectory()) total += await directorySizeBytes(join(folder, entry.name));
  }
  return total;
}

function removeFolder(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true });
}
