import { rm } from "node:fs/promises";
import { join } from "node:path";

export const SIDECAR_PATH = /(?:^|[\\/])\.rewind-reaugment-[^\\/]+\.sqlite$/;

/** The database that tells, after a rewind, what it has changed. */
export function rewindSidecarPath(datastoreDir: string, reaugmentImportId: string): string {
  return join(datastoreDir, `.rewind-reaugment-${reaugmentImportId}.sqlite`);
}

export async function removeRewindSidecar(path: string): Promise<void> {
  for (const ending of ["", "-wal", "-shm"]) await rm(`${path}${ending}`, { force: true });
}
