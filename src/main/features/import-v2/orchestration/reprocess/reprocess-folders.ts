/*
 * Maps import ids to temporary folders: `keepUntilFinished` records a folder, and `removeFor`
 * later takes the record out and deletes the folder with all it holds.
 */
import { rm } from "node:fs/promises";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { messageOf } from "../../../../libs/message-of.ts";

/** The copies of archived sources that imports are reading, each removed when its import is over. */
export class ReprocessFolders {
  readonly #logger: NamedLogger;
  readonly #reprocessTempDirs = new Map<string, string>();

  constructor(logger: NamedLogger) {
    this.#logger = logger;
  }

  keepUntilFinished(importId: string, tempDir: string): void {
    this.#reprocessTempDirs.set(importId, tempDir);
  }

  async removeFor(importId: string): Promise<void> {
    const tempDir = this.#reprocessTempDirs.get(importId);
    if (tempDir === undefined) return;
    // The record goes before the wait, so a second call for the same import returns at once.
    this.#reprocessTempDirs.delete(importId);
    // A failed deletion ends as a warning, so it can't make the caller's own clean-up fail.
    await rm(tempDir, { recursive: true, force: true, maxRetries: 3 }).catch((error) =>
      this.#logger.warn("Failed to clean up reprocess temp dir", { importId, error: messageOf(error) }),
    );
  }
}
