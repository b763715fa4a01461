import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { pathExists } from "../../../libs/path-exists.ts";

const NOTE = /^[\da-f-]{36}\.txt$/;

/**
 * Notes the hidden folders that are being filled in places of the user's choice. Should the application end meanwhile, its
 * next start deletes them: they hold plain texts. Others that look alike are not its own.
 */
export class UnfinishedFolders {
  readonly #notesFolder: string;
  readonly #logger: NamedLogger;
  readonly #notes = new Map<string, string>();

  constructor(notesFolder: string, logger: NamedLogger) {
    this.#notesFolder = notesFolder;
    this.#logger = logger;
  }

  /** To be called before the folder is made. */
  async begin(folder: string): Promise<void> {
    const name = `${randomUUID()}.txt`;
    this.#notes.set(folder, name);
    await mkdir(this.#notesFolder, { recursive: true });
    await AtomicOperations.atomicWrite(join(this.#notesFolder, name), folder);
  }

  /** Once the folder is gone, or has another name. */
  async end(folder: string): Promise<void> {
    const name = this.#notes.get(folder);
    if (name) await rm(join(this.#notesFolder, name), { force: true });
    this.#notes.delete(folder);
  }

  /** Never fails: what can't be deleted waits for the next start. */
  async deleteLeftovers(): Promise<void> {
    try {
      for (const name of await this.#listLeftNotes())
        await this.#deleteLeftover(join(this.#notesFolder, name));
    } catch (error) {
      this.#logger.warn("Unfinished folders could not be looked for", { error });
    }
  }

  async #listLeftNotes(): Promise<string[]> {
    const names = await readdir(this.#notesFolder).catch((error) => {
      if (hasErrorCode(error, "ENOENT")) return [];
      throw error;
    });
    const ofThisRun = new Set(this.#notes.values());
    return names.filter((name) => NOTE.test(name) && !ofThisRun.has(name));
  }

  async #deleteLeftover(note: string): Promise<void> {
    const folder = await readFile(note, "utf8");
    // Its drive may not be connected now.
    if (!(await pathExists(dirname(folder)))) return;
    try {
      await rm(folder, { recursive: true, force: true });
      await rm(note);
    } catch (error) {
      this.#logger.warn("An unfinished folder could not be deleted", { folder, error });
    }
  }
}
