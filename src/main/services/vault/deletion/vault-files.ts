import { type Dirent, existsSync } from "node:fs";
import { readdir, rmdir } from "node:fs/promises";
import { join } from "node:path";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { readExistingManifest } from "../manifest/derive-vault-manifest.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** Paths of one vault's data folder. Nothing else in it may be touched. */
export interface VaultFiles {
  readonly files: readonly string[];
  /** With all that they hold. */
  readonly folders: readonly string[];
  /** Only if nothing is left in them, in this order. */
  readonly emptyFolders: readonly string[];
}

interface VaultPlace {
  readonly vaultId: string;
  readonly dataPath: string;
  /** The folder that the application gives the vault by itself: nobody else keeps anything there. */
  readonly defaultDataPath: string;
  /** Datastore folders that were there before the vault; unknown when its database cannot be read. */
  readonly keptDatastores: readonly string[] | undefined;
  readonly otherDataPaths: readonly string[];
}

const { datastores, importStaging, application, augmentation, linkPreviews, inbox, manifest } =
  VAULT_DATA_ENTRIES;
const AUGMENTATION_FILE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.db(-wal|-shm|-journal)?$/i;
const LINK_PREVIEW_FILE = /^[0-9a-f]{64}\./i;

/** Finds what the vault has made in its data folder. The user may have placed it among files of his own. */
export async function findVaultFiles(place: VaultPlace): Promise<VaultFiles> {
  const { vaultId, dataPath, defaultDataPath, keptDatastores, otherDataPaths } = place;
  const isFree = (path: string) => !otherDataPaths.some((other) => isInside(path, other));
  if (dataPath === defaultDataPath && isFree(dataPath)) {
    return { files: [], folders: existsSync(dataPath) ? [dataPath] : [], emptyFolders: [] };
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
  if ((await readExistingManifest(dataPath))?.vaultId === vaultId) files.push(join(dataPath, manifest));
  return {
    files,
    folders: folders.filter(isFree),
    emptyFolders: [datastores, augmentation, linkPreviews, inbox, ""].map((name) => join(dataPath, name)),
  };
}

/** Removes as much as can be removed, and then fails if something could not. */
export async function removeVaultFiles(
  fileSystem: Pick<FileSystemAPI, "deleteFile" | "deleteDirectory">,
  { files, folders, emptyFolders }: VaultFiles,
): Promise<void> {
  const errors: unknown[] = [];
  const attempt = (removal: Promise<void>) => removal.catch((error) => void errors.push(error));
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
