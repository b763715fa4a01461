import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { VaultFilesSchema } from "./vault-files.ts";

const DeletionNoteSchema = z.object({
  vaultId: z.string(),
  /** Scheduled imports that are switched off for the time of the deletion. */
  suspendedTaskIds: z.array(z.string()).default([]),
  /** From then on there is no way back. */
  isDatabaseGoing: z.boolean().default(false),
  /** Nothing is left but what was said about its records, which the assistant may still have to forget. */
  isGone: z.boolean().default(false),
  /** What goes of the vault's data folder; missing when nothing does. */
  files: VaultFilesSchema.optional(),
});
export type DeletionNote = z.infer<typeof DeletionNoteSchema>;

/**
 * Remembers on the disk which vaults are being deleted, for the next start if the application is killed meanwhile.
 * Nothing here fails: deletions go on without their notes.
 */
export class DeletionNotes {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.vault.deletion");
  readonly #folder: string;

  constructor(appDataPath: string) {
    this.#folder = join(appDataPath, "config", "vault-deletions");
  }

  /** Replaces an earlier note about the vault. */
  async write(note: z.input<typeof DeletionNoteSchema>): Promise<void> {
    try {
      await mkdir(this.#folder, { recursive: true });
      await AtomicOperations.atomicWrite(this.#locate(note.vaultId), JSON.stringify(note));
    } catch (error) {
      this.#logger.warn("A vault deletion could not be noted", { vaultId: note.vaultId, error });
    }
  }

  async remove(vaultId: string): Promise<void> {
    try {
      await rm(this.#locate(vaultId), { force: true });
    } catch (error) {
      this.#logger.warn("The note of a vault deletion could not be removed", { vaultId, error });
    }
  }

  async readAll(): Promise<DeletionNote[]> {
    const names = await readdir(this.#folder).catch(() => []);
    const notes = await Promise.all(
      names.filter((name) => name.endsWith(".json")).map((name) => this.#read(join(this.#folder, name))),
    );
    return notes.filter((note) => note !== undefined);
  }

  async #read(path: string): Promise<DeletionNote | undefined> {
    try {
      return DeletionNoteSchema.parse(JSON.parse(await readFile(path, "utf8")));
    } catch (error) {
      const hasEnded = hasErrorCode(error, "ENOENT");
      if (!hasEnded) this.#logger.warn("The note of a vault deletion could not be read", { path, error });
      return undefined;
    }
  }

  #locate(vaultId: string): string {
    return join(this.#folder, `${vaultId}.json`);
  }
}
