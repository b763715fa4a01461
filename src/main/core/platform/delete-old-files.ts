import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";

interface OldFiles {
  readonly changedBefore: number;
  readonly isAwaited: (path: string) => boolean;
  /** Called for each file that stays. */
  readonly onFailure: (error: unknown) => void;
}

/**
 * Deletes what was made or changed before that time and is not awaited, but not what links lead to. The folders stay, since
 * somebody may be about to write into them.
 */
export async function deleteOldFiles(folder: string, options: OldFiles): Promise<void> {
  const { changedBefore, isAwaited, onFailure } = options;
  const unlessGone = (error: unknown) => {
    if (!hasErrorCode(error, "ENOENT")) onFailure(error);
  };
  // Others may delete a folder meanwhile, which must not end the work in the rest.
  const entries = await readdir(folder, { withFileTypes: true }).catch(unlessGone);
  for (const entry of entries ?? []) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await deleteOldFiles(path, options);
    else if (!isAwaited(path)) await deleteIfOld(path, changedBefore).catch(unlessGone);
  }
}

async function deleteIfOld(path: string, changedBefore: number): Promise<void> {
  // The other times of a file that was copied or unpacked can be much older than itself.
  const { ctimeMs } = await lstat(path);
  if (ctimeMs < changedBefore) await rm(path);
}
