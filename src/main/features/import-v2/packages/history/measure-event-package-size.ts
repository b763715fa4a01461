import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { mapConcurrently } from "../../../../libs/map-concurrently.ts";

const FILES_AT_ONCE = 32;

/** How many bytes the files of an event take; null when they can't be measured. */
export async function measureEventPackageSize(eventDir: string): Promise<number | null> {
  try {
    const entries = await readdir(eventDir, { recursive: true, withFileTypes: true });
    const files = entries.filter((entry) => entry.isFile());
    const sizes = await mapConcurrently(files, FILES_AT_ONCE, async ({ name, parentPath }) => {
      return (await stat(join(parentPath, name))).size;
    });
    return sizes.reduce((total, size) => total + size, 0);
  } catch {
    return null;
  }
}
