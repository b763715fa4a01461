import { join } from "node:path";
import { z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { listDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { createSystemFileSystemAPI } from "../../../filesystem/api/create-system-file-system-api.ts";
import { isVaultFolder, readOwner } from "../../../filesystem/guards/require-vault-folder.ts";
import { findPresentFolder } from "../../../filesystem/vaults/find-present-folder.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { updateVaultManifest } from "../manifest/derive-vault-manifest.ts";
import { findVaultFiles, removeVaultFiles } from "./vault-files.ts";
import { VaultNotes } from "./vault-notes.ts";

const LeftFilesNoteSchema = z.object({
  vaultId: z.string(),
  dataPath: z.string(),
  /** Datastore folders in it that aren't the vault's, as only its database knows. Without these names, all of them stay. */
  keptDatastores: z.array(z.string()).optional(),
});
export type LeftFilesNote = z.infer<typeof LeftFilesNoteSchema>;

/** The files of deleted vaults, remembered until they are gone: their drive may be unplugged. Nothing here fails. */
export class LeftFiles {
  readonly #vaults: VaultService;
  readonly #logger: NamedLogger;
  readonly #notes: VaultNotes<LeftFilesNote>;

  constructor(vaults: VaultService, logger: NamedLogger) {
    this.#vaults = vaults;
    this.#logger = logger;
    const folder = join(vaults.config.appDataPath, "config", "vault-deletions", "files");
    this.#notes = new VaultNotes(folder, LeftFilesNoteSchema);
  }

  /** To be called before the vault's database goes. An earlier deletion may have got as far as that. */
  async remember({ vaultId, dataPath, keptDatastores }: LeftFilesNote): Promise<LeftFilesNote> {
    const kept = keptDatastores ?? (await this.#notes.read(vaultId))?.keptDatastores;
    const note = { vaultId, dataPath, ...(kept && { keptDatastores: kept }) };
    await this.#notes.write(note);
    await this.#markFolder(note);
    return note;
  }

  /** For a vault that stays after all. */
  async forget(vaultId: string): Promise<void> {
    await this.#notes.remove(vaultId);
  }

  /** At the same place may be another folder, or an empty one, while the vault's drive is away. */
  async areFound({ vaultId, dataPath }: LeftFilesNote): Promise<boolean> {
    return this.#vaults.isDefaultDataPath(vaultId, dataPath) || (await readOwner(dataPath)) === vaultId;
  }

  /** Whether imported files stay for good, since they may be those of a former vault. */
  async areUnknown({ vaultId, dataPath, keptDatastores }: LeftFilesNote): Promise<boolean> {
    if (this.#vaults.isDefaultDataPath(vaultId, dataPath)) return false;
    const folders = await listDatastoreFolders(dataPath).catch(() => []);
    return folders.some((name) => !keptDatastores || keptDatastores.includes(name));
  }

  /** The vaults of which something is left, with the folders in which that can be found now. */
  async list(): Promise<{ readonly vaultId: string; readonly folder: string | undefined }[]> {
    const notes = await this.#notes.readAll();
    return Promise.all(
      notes.map(async (note) => ({
        vaultId: note.vaultId,
        folder: (await this.areFound(note)) ? note.dataPath : undefined,
      })),
    );
  }

  /** Removes what can be found, and tells whether all is gone. The rest has to wait for the next start. */
  async remove(note: LeftFilesNote): Promise<boolean> {
    const { vaultId, dataPath, keptDatastores } = note;
    if (!(await this.areFound(note))) return false;
    try {
      const paths = await this.#vaults.db.getVaultPaths();
      const files = await findVaultFiles({
        dataPath,
        keptDatastores,
        isOwn: this.#vaults.isDefaultDataPath(vaultId, dataPath),
        otherDataPaths: paths.filter((path) => path !== dataPath),
      });
      await removeVaultFiles(createSystemFileSystemAPI(), dataPath, files);
    } catch (error) {
      const details = { vaultId, dataPath, error: messageOf(error) };
      this.#logger.warn("Background content directory cleanup failed", details);
      return false;
    }
    await this.#notes.remove(vaultId);
    return true;
  }

  /** For the start. A vault that is there keeps its files: its deletion has failed, or it has come back from a copy. */
  async removeAll(): Promise<void> {
    for (const note of await this.#notes.readAll()) {
      try {
        if (await this.#vaults.getVault(note.vaultId)) await this.forget(note.vaultId);
        else await this.remove({ ...note, dataPath: this.#findPresentFolder(note) });
      } catch (error) {
        this.#logger.warn("The files of a deleted vault stay for now", { vaultId: note.vaultId, error });
      }
    }
  }

  #findPresentFolder({ vaultId, dataPath }: LeftFilesNote): string {
    return findPresentFolder(this.#vaults.config.appDataPath, vaultId, dataPath);
  }

  /** A folder with a vault's imports whose manifest is lost could not be told from others later. */
  async #markFolder({ vaultId, dataPath }: LeftFilesNote): Promise<void> {
    try {
      const hasImports = (await listDatastoreFolders(dataPath)).length > 0;
      if (!hasImports || (await this.areFound({ vaultId, dataPath }))) return;
      const databasePath = this.#vaults.getVaultDatabasePath(vaultId);
      if (!(await isVaultFolder({ id: vaultId, path: dataPath, databasePath }))) return;
      await updateVaultManifest(dataPath, { vaultId });
    } catch (error) {
      this.#logger.warn("The folder of a deleted vault can't be marked", { vaultId, error });
    }
  }
}
