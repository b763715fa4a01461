import { lstat, readdir, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isInUse, WORKING_DATABASE_FILENAME } from "./export-folder.ts";

export interface ExportRetention {
  readonly maxDirs?: number;
  readonly maxAgeMs?: number;
  /** Stays, and counts. */
  readonly preserveDir?: string;
}

interface Candidate {
  readonly path: string;
  readonly mtimeMs: number;
}

const DEFAULT_MAX_DIRS = 10;
const DEFAULT_MAX_AGE_MS = 24 * 60 * 60_000;

/** Deletes what earlier exports have left in the temporary folder: those too old first, then the oldest too many. */
export async function pruneExportTempDirs(root: string, retention: ExportRetention = {}): Promise<void> {
  const maxDirs = usableLimit(retention.maxDirs, DEFAULT_MAX_DIRS);
  const maxAgeMs = usableLimit(retention.maxAgeMs, DEFAULT_MAX_AGE_MS);
  const preserved = retention.preserveDir === undefined ? undefined : resolve(retention.preserveDir);
  const now = Date.now();
  const candidates = await listExportTempDirCandidates(resolve(root), now, preserved);
  candidates.sort((a, b) => a.mtimeMs - b.mtimeMs);
  const others = candidates.filter(({ path }) => path !== preserved);
  const doomed = new Set(others.filter(({ mtimeMs }) => now - mtimeMs > maxAgeMs));
  for (const candidate of others) {
    if (candidates.length - doomed.size <= maxDirs) break;
    doomed.add(candidate);
  }
  for (const { path } of doomed) await rm(path, { recursive: true, force: true }).catch(() => {});
}

/**
 * Deletes the private texts that exports have left because the application was ended. Where the folder belongs to
 * another user, ours had one of their own beside it.
 */
export async function clearExportTempDirs(tempDir: string): Promise<void> {
  for (const root of [tempDir, `${tempDir}-${process.getuid?.()}`]) {
    await pruneExportTempDirs(root, { maxDirs: 0 });
  }
}

/** Only folders with a working database are ours. */
async function listExportTempDirCandidates(
  root: string,
  now: number,
  preserved: string | undefined,
): Promise<Candidate[]> {
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const candidates: Candidate[] = [];
  for (const entry of entries) {
    const path = join(root, entry.name);
    if (!entry.isDirectory() || (path !== preserved && (await isInUse(path, now)))) continue;
    try {
      await lstat(join(path, WORKING_DATABASE_FILENAME));
      candidates.push({ path, mtimeMs: (await lstat(path)).mtimeMs });
    } catch {
      // Somebody else's, or gone meanwhile.
    }
  }
  return candidates;
}

function usableLimit(limit: number | undefined, fallback: number): number {
  return limit !== undefined && limit >= 0 ? limit : fallback;
}
