import { createHash } from "node:crypto";
import { createReadStream, statSync } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { eventPackageDir, listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { BLOCKS_DIFF_CSV_FILENAME } from "../../../features/import-v2/packages/event-package.ts";
import type { DiffHash } from "../../../features/import-v2/packages/history/verification-marker.ts";

interface HashedFile {
  readonly version: string;
  readonly hash: string;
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
    if (later <= sequence) continue;
    const hash = await hashFile(join(eventPackageDir(datastoreDir, later), BLOCKS_DIFF_CSV_FILENAME));
    if (hash !== null) hashes.push({ sequence: later, hash });
  }
  return hashes;
}

/** Null for a missing file: an event that was never committed has none. */
async function hashFile(path: string): Promise<string | null> {
  const file = statSync(path, { bigint: true, throwIfNoEntry: false });
  if (!file) return null;
  const version = `${file.ino} ${file.size} ${file.mtimeNs} ${file.ctimeNs}`;
  const known = hashedFiles.get(path);
  if (known?.version === version) return known.hash;
  const hash = createHash("sha256");
  await pipeline(createReadStream(path), hash);
  const hashed = { version, hash: hash.digest("hex") };
  if (hashedFiles.size >= MAX_HASHED_FILES) hashedFiles.clear();
  hashedFiles.set(path, hashed);
  return hashed.hash;
}
