import { type Dirent, existsSync } from "node:fs";
import { readdir, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { createSystemFileSystemAPI } from "../../../filesystem/api/create-system-file-system-api.ts";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { NotFoundError } from "../../../filesystem/paths/file-system-errors.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { readExistingManifest } from "../manifest/derive-vault-manifest.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** What goes with a vault. Nothing else in its data folder may be touched. */
export const VaultFilesSchema = z.object({
  dataPath: z.string(),
  files: z.array(z.string()),
  /** With all that they hold. */
  folders: z.array(z.string()),
  /** Only if nothing is left in them, in this order. */
  emptyFolders: z.array(z.string()),
});
export type VaultFiles = z.infer<typeof VaultFilesSchema>;

interface VaultPlace {
  readonly vaultId: string;
  readonly dataPath: string;
  /** The folder that the application gives the vault by itself: nobody else keeps anything there. */
  readonly defaultDataPath: string;
  /** Datastore folders that were there before the vault; unknown when its database cannot be read. */
  readonly keptDatastores: readonly string[] | undefined;
  readonly otherDataPaths: readonly string[];
}

const { datastores, importStaging, application, augmentation, linkPreviews, inbox, manifest, sources } =
  VAULT_DATA_ENTRIES;
const AUGMENTATION_FILE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.db(-wal|-shm|-journal)?$/i;
const LINK_PREVIEW_FILE = /^[0-9a-f]{64}\./i;

/** Finds what the vault has made in its data folder. The user may have placed it among files of his own. */
export async function findVaultFiles(place: VaultPlace): Promise<VaultFiles> {
  const { vaultId, dataPath, defaultDataPath, keptDatastores, otherDataPaths } = place;
  const isFree = (path: string) => !otherDataPaths.some((other) => isInside(path, other));
  if (dataPath === defaultDataPath && isFree(dataPath)) {
    return { dataPath, files: [], folders: existsSync(dataPath) ? [dataPath] : [], emptyFolders: [] };
  }
  const find = async (folder: string, isMade: (entry: Dirent) => boolean) =>
    (await listEntries(join(dataPath, folder)))
      .filter(isMade)
      .map(({ name }) => join(dataPath, folder, name));
  const isNamed = (name: string) => (entry: Dirent) => entry.isDirectory() && entry.name === name;

  const folders = [
    ...(await find("", isNamed(importStaging))),
    ...(await find("", isNamed(application))),
    ...(keptDatastores
      ? await find(datastores, (entry) => entry.isDirectory() && !keptDatastores.includes(entry.name))
      : []),
  ];
  const files = [
    ...(await find(augmentation, (entry) => entry.isFile() && AUGMENTATION_FILE.test(entry.name))),
    ...(await find(linkPreviews, (entry) => entry.isFile() && LINK_PREVIEW_FILE.test(entry.name))),
  ];
  if ((await readExistingManifest(dataPath))?.vaultId === vaultId) {
    files.push(join(dataPath, manifest), join(dataPath, sources));
  }
  return {
    dataPath,
    files,
    folders: folders.filter(isFree),
    emptyFolders: [datastores, augmentation, linkPreviews, inbox, ""].map((name) => join(dataPath, name)),
  };
}

/** Removes as much as can be removed. Never fails. */
export async function clearDataFolder(
  vaultId: string,
  files: VaultFiles | undefined,
  logger: NamedLogger,
): Promise<void> {
  if (!files) return;
  try {
    await removeVaultFiles(createSystemFileSystemAPI(), files);
  } catch (error) {
    const details = { vaultId, dataPath: files.dataPath, error: messageOf(error) };
    logger.warn("Background content directory cleanup failed", details);
  }
}

/** Fails at the end if something could not be removed. */
async function removeVaultFiles(
  fileSystem: FileSystemAPI,
  { files, folders, emptyFolders }: VaultFiles,
): Promise<void> {
  const errors: unknown[] = [];
  const attempt = (removal: Promise<void>) =>
    removal.catch((error) => {
      if (!(error instanceof NotFoundError)) errors.push(error);
    });
  for (const path of files) await attempt(fileSystem.deleteFile(`system://${path}`));
  for (const path of folders) {
    await attempt(fileSystem.deleteDirectory(`system://${path}`, { recursive: true }));
  }
  for (const path of emptyFolders) await attempt(removeIfEmpty(path));
  if (errors.length > 0) throw errors[0];
}

async function removeIfEmpty(folder: string): Promise<void> {
  try {
    await rmdir(folder);
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT", "ENOTEMPTY", "EEXIST", "ENOTDIR")) throw error;
  }
}

async function listEntries(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return [];
    throw error;
  }
}
