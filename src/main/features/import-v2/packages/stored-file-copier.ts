import { constants, linkSync } from "node:fs";
import { copyWholeFile } from "./copy-whole-file.ts";
import { storeFile } from "./store-file.ts";

interface Way {
  readonly copy: (source: string, target: string) => Promise<void>;
  /** Whether the copy has yet to be flushed to the disk. */
  readonly makesFile: boolean;
}

/**
 * Copies files that never change: as a clone or as a second name for the same bytes where the file system can do it,
 * which takes hardly any time and no space.
 */
export class StoredFileCopier {
  readonly #ways: Way[] = [
    { copy: (from, to) => copyWholeFile(from, to, constants.COPYFILE_FICLONE_FORCE), makesFile: true },
    { copy: async (from, to) => linkSync(from, to), makesFile: false },
    { copy: storeFile, makesFile: true },
  ];

  /** Tells whether the copy has yet to be flushed to the disk. */
  async copy(source: string, target: string): Promise<boolean> {
    for (const { copy, makesFile } of Array.from(this.#ways)) {
      try {
        await copy(source, target);
        return makesFile;
      } catch (error) {
        if (this.#ways.length === 1) throw error;
        // What the file system refuses for one file, it refuses for all.
        this.#ways.shift();
      }
    }
    return false;
  }
}
