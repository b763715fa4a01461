import { lstat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { listDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import { createSystemFileSystemAPI } from "../../../filesystem/api/create-system-file-system-api.ts";
import { isFolder } from "../../../filesystem/guards/require-folder.ts";
import { isVaultFolder, readOwner } from "../../../filesystem/guards/require-vault-folder.ts";
import type { VaultService } from "../../../filesystem/vaults/vault-service.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { updateVaultManifest } from "../manifest/derive-vault-manifest.ts";
import { forgetSourceNotes } from "../manifest/source-notes.ts";
import {
  findFilesOfChosenFolder,
  findFilesOfOwnFolder,
  leavesSources,
  removeVaultFiles,
} from "./vault-files.ts";
import { VaultNotes } from "./vault-notes.ts";

const LeftFilesNoteSchema = z.object({
  vaultId: z.string(),
  /** Missing for a vault that was in the folder that the application gives it by itself. */
  dataPath: z.string().optional(),
  /** What it has in `datastores`, as only its database knows. Without these names, nothing there is touched. */
  ownDatastores: z.array(z.string()).optional(),
  /** Earlier versions have noted what isn't the vault's instead. */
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
  async remember(vaultId: string, dataPath: string, ownDatastores?: string[]): Promise<LeftFilesNote> {
    const isChosen = dataPath !== this.#vaults.getDefaultDataPath(vaultId);
    const note = {
      ...(await this.#notes.read(vaultId)),
      vaultId,
      ...(isChosen && { dataPath }),
      ...(ownDatastores && { ownDatastores }),
    };
    await this.#notes.write(note);
    if (isChosen) await this.#markFolder(vaultId, dataPath);
    return note;
  }

  /** For a vault that stays after all. */
  async forget(vaultId: string): Promise<void> {
    await this.#notes.remove(vaultId);
  }

  /** Why files of the vault stay: for now, or for good since they may be those of another vault. */
  async findObstacle(note: LeftFilesNote): Promise<"unreachable" | "unknown" | undefined> {
    const dataPath = note.dataPath ?? this.#vaults.getDefaultDataPath(note.vaultId);
    try {
      const state = await this.#examine(note.vaultId, dataPath);
      if (state === "away") return "unreachable";
      if (state !== "chosen") return undefined;
      return (await leavesSources({ dataPath, isOfVault: recognize(note) })) ? "unknown" : undefined;
    } catch {
      return "unreachable";
    }
  }

  /** The vaults of which something is left, with the chosen folders in which that can be found now. */
  async list(): Promise<{ readonly vaultId: string; readonly folder: string | undefined }[]> {
    const notes = await this.#notes.readAll();
    return Promise.all(
      notes.map(async ({ vaultId, dataPath }) => ({
        vaultId,
        folder: dataPath && (await readOwner(dataPath)) === vaultId ? dataPath : undefined,
      })),
    );
  }

  /**
   * Removes what can be found, and tells whether all is gone. The rest has to wait for the next start. A vault that has moved
   * may have left something in the folder that the application had given it.
   */
  async remove(note: LeftFilesNote): Promise<boolean> {
    const { vaultId, dataPath } = note;
    const isOwnGone = await this.#removeFrom(this.#vaults.getDefaultDataPath(vaultId), note);
    const isChosenGone = dataPath === undefined || (await this.#removeFrom(dataPath, note));
    if (isOwnGone && isChosenGone) await this.#notes.remove(vaultId);
    return isOwnGone && isChosenGone;
  }

  async #removeFrom(dataPath: string, note: LeftFilesNote): Promise<boolean> {
    const { vaultId } = note;
    try {
      const state = await this.#examine(vaultId, dataPath);
      if (state === "away") return false;
      if (state === "gone") return true;
      const otherDataPaths = await this.#vaults.db.getVaultPaths();
      const folder = { dataPath, isOfVault: recognize(note) };
      const isShared = state === "chosen" && (await leavesSources(folder));
      if (isShared) await forgetSourceNotes(dataPath, folder.isOfVault);
      const files = await (state === "own"
        ? findFilesOfOwnFolder(dataPath)
        : findFilesOfChosenFolder(folder));
      await removeVaultFiles(createSystemFileSystemAPI(), files, otherDataPaths);
      return true;
    } catch (error) {
      const details = { vaultId, dataPath, error: messageOf(error) };
      this.#logger.warn("Background content directory cleanup failed", details);
      return false;
    }
  }

  /** In place of a chosen folder may be another, or an empty one, while its drive is away. */
  async #examine(vaultId: string, dataPath: string): Promise<"own" | "chosen" | "gone" | "away"> {
    if (dataPath === this.#vaults.getDefaultDataPath(vaultId)) {
      const entry = await lstat(dataPath).catch((error: unknown) => {
        if (!hasErrorCode(error, "ENOENT")) throw error;
      });
      if (!entry) return (await isFolder(dirname(dataPath))) ? "gone" : "away";
      // People also put a link to another drive in its place.
      if (!entry.isSymbolicLink()) return "own";
    }
    return (await readOwner(dataPath)) === vaultId ? "chosen" : "away";
  }

  /** For the start. A vault that is there keeps its files: its deletion has failed, or it has come back from a copy. */
  async removeAll(): Promise<void> {
    for (const note of await this.#notes.readAll()) {
      try {
        if (await this.#vaults.getVault(note.vaultId)) await this.forget(note.vaultId);
        else await this.remove(note);
      } catch (error) {
        this.#logger.warn("The files of a deleted vault stay for now", { vaultId: note.vaultId, error });
      }
    }
  }

  /** A folder with a vault's imports whose manifest is lost could not be told from others later. */
  async #markFolder(vaultId: string, dataPath: string): Promise<void> {
    try {
      const hasImports = (await listDatastoreFolders(dataPath)).length > 0;
      if (!hasImports || (await readOwner(dataPath)) === vaultId) return;
      const databasePath = this.#vaults.getVaultDatabasePath(vaultId);
      if (!(await isVaultFolder({ id: vaultId, path: dataPath, databasePath }))) return;
      await updateVaultManifest(dataPath, { vaultId });
    } catch (error) {
      this.#logger.warn("The folder of a deleted vault can't be marked", { vaultId, error });
    }
  }
}

function recognize({ ownDatastores, keptDatastores }: LeftFilesNote): (datastore: string) => boolean {
  const own = new Set(ownDatastores);
  const kept = new Set(keptDatastores);
  return ownDatastores || !keptDatastores ? (name) => own.has(name) : (name) => !kept.has(name);
}
