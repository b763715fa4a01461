import { statSync } from "node:fs";
import { join } from "node:path";
import { readDiffPredecessor } from "../../../features/import-v2/packages/diff-predecessor.ts";
import { eventPackageDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { BLOCKS_DIFF_CSV_FILENAME } from "../../../features/import-v2/packages/event-package.ts";
import { hashDiff } from "../../../features/import-v2/packages/history/hash-diff.ts";
import type { DiffHash } from "../../../features/import-v2/packages/history/verification-marker.ts";

interface HashedFile {
  readonly version: string;
  readonly hash: DiffHash;
  /** The event with whose state the changes begin. */
  readonly predecessor: number;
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
  let next = Number.POSITIVE_INFINITY;
  for (const later of (await listEventSequences(datastoreDir)).toReversed()) {
    if (later <= sequence) break;
    // Where packages were lost, the changes of the next one lead past what is left between.
    const file = later <= next && (await hashUnlessKnown(datastoreDir, later));
    if (!file) continue;
    hashes.unshift(file.hash);
    next = file.predecessor;
  }
  return hashes;
}

/** Nothing for a missing file: an import that has failed leaves none. */
async function hashUnlessKnown(datastoreDir: string, sequence: number): Promise<HashedFile | undefined> {
  const path = join(eventPackageDir(datastoreDir, sequence), BLOCKS_DIFF_CSV_FILENAME);
  const file = statSync(path, { bigint: true, throwIfNoEntry: false });
  if (!file) return undefined;
  const version = `${file.ino} ${file.size} ${file.mtimeNs} ${file.ctimeNs}`;
  const known = hashedFiles.get(path);
  if (known?.version === version) return known;
  const hash = await hashDiff(datastoreDir, sequence);
  const predecessor = (await readDiffPredecessor(datastoreDir, sequence)) ?? sequence - 1;
  const hashed = { version, hash, predecessor };
  if (hashedFiles.size >= MAX_HASHED_FILES) hashedFiles.clear();
  hashedFiles.set(path, hashed);
  return hashed;
}
