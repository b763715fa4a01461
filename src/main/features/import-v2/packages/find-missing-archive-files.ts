/*
 * Tries to access whatever the archive of a source manifest names, and returns the names that
 * fail: the single file first, then the files, then the directory.
 */
import { access } from "node:fs/promises";
import { join } from "node:path";
import type { SourceManifest } from "./source-manifest.ts";

/** What a source's archive claims to hold and doesn't. */
export async function findMissingArchiveFiles(
  dataDir: string,
  { archive }: SourceManifest,
): Promise<string[]> {
  const names = [archive.file ?? [], archive.files ?? [], archive.directory ?? []]
    .flat()
    .map(({ name }) => name);
  // Any failed access counts as missing, whatever its cause, so nothing rejects here.
  const isMissing = await Promise.all(
    names.map((name) =>
      access(join(dataDir, name)).then(
        () => false,
        () => true,
      ),
    ),
  );
  return names.filter((_, index) => isMissing[index]);
}
