/*
 * Keeps one JSON file for each vault id in a folder, and checks what it reads against the schema
 * it was given. Writing makes the folder when needed; reading one note and reading all of them
 * share the same parsing, which turns failures into a missing note. Callers learn of trouble only
 * through the log, so a missing note doesn't prove that none was written.
 */
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

interface OfVault {
  readonly vaultId: string;
}

/** Remembers on the disk what is to be done about vaults, one note for each. Nothing here fails: work goes on without notes. */
export class VaultNotes<Note extends OfVault, NewNote extends OfVault = Note> {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.vault.deletion");
  readonly #folder: string;
  /**
   * Notes are written in the schema's input form and read in its output form, so fields that the
   * schema fills in may be left out when writing.
   */
  readonly #schema: z.ZodType<Note, NewNote>;

  constructor(folder: string, schema: z.ZodType<Note, NewNote>) {
    this.#folder = folder;
    this.#schema = schema;
  }

  /** Replaces an earlier note about the vault. */
  async write(note: NewNote): Promise<void> {
    try {
      await mkdir(this.#folder, { recursive: true });
      await AtomicOperations.atomicWrite(this.#locate(note.vaultId), JSON.stringify(note));
    } catch (error) {
      this.#logger.warn("A vault deletion could not be noted", { vaultId: note.vaultId, error });
    }
  }

  async remove(vaultId: string): Promise<void> {
    try {
      // With force, a note that doesn't exist counts as removed and causes no warning.
      await rm(this.#locate(vaultId), { force: true });
    } catch (error) {
      this.#logger.warn("The note of a vault deletion could not be removed", { vaultId, error });
    }
  }

  read(vaultId: string): Promise<Note | undefined> {
    return this.#read(this.#locate(vaultId));
  }

  async readAll(): Promise<Note[]> {
    // A folder that can't be listed, such as one not made yet, holds no notes.
    const names = await readdir(this.#folder).catch(() => []);
    const notes = await Promise.all(
      names.filter((name) => name.endsWith(".json")).map((name) => this.#read(join(this.#folder, name))),
    );
    // Unreadable notes drop out here, without costing the others.
    return notes.filter((note) => note !== undefined);
  }

  async #read(path: string): Promise<Note | undefined> {
    try {
      return this.#schema.parse(JSON.parse(await readFile(path, "utf8")));
    } catch (error) {
      // A missing file is an ordinary answer: there was no note, or it was removed after the
      // folder was listed. Only other failures are logged.
      const hasEnded = hasErrorCode(error, "ENOENT");
      if (!hasEnded) this.#logger.warn("The note of a vault deletion could not be read", { path, error });
      return undefined;
    }
  }

  #locate(vaultId: string): string {
    return join(this.#folder, `${vaultId}.json`);
  }
}
