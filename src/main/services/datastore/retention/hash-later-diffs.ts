import { statSync } from "node:fs";
import { join } from "node:path";
import { eventPackageDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { BLOCKS_DIFF_CSV_FILENAME } from "../../../features/import-v2/packages/event-package.ts";
import { hashDiff } from "../../../features/import-v2/packages/history/hash-diff.ts";
import type { DiffHash } from "../../../features/import-v2/packages/history/verification-marker.ts";

interface HashedFile {
  readonly version: string;
  readonly hash: DiffHash;
}

const MAX_HASHED_FILES = 10_000;

// Each event of a chain is proven by all later ones, so that the same files are asked for again and again.
const hashedFiles = new Map<string, HashedFile>();

/**
 * The hashes of all changes that came after an event, from which its state can be rebuilt; the oldest comes first. To be
 * called in a thread.
 */
export async function hashLaterDiffs(datastoreDir: string, sequence: number): Promise<DiffHash[]> {
  const hashes: DiffHash[] = [];
  for (const later of await listEventSequences(datastoreDir)) {
    const hash = later > sequence && (await hashUnlessKnown(datastoreDir, later));
    if (hash) hashes.push(hash);
  }
  return hashes;
}

/** Nothing for a missing file: an import that has failed leaves none. */
async function hashUnlessKnown(datastoreDir: string, sequence: number): Promise<DiffHash | undefined> {
  const path = join(eventPackageDir(datastoreDir, sequence), BLOCKS_DIFF_CSV_FILENAME);
  const file = statSync(path, { bigint: true, throwIfNoEntry: false });
  if (!file) return undefined;
  const version = `${file.ino} ${file.size} ${file.mtimeNs} ${file.ctimeNs}`;
  const known = hashedFiles.get(path);
  if (known?.version === version) return known.hash;
  const hash = await hashDiff(datastoreDir, sequence);
  if (hashedFiles.size >= MAX_HASHED_FILES) hashedFiles.clear();
  hashedFiles.set(path, { version, hash });
  return hash;
}
