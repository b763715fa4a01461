import type { Dirent } from "node:fs";
import { readdir, rmdir } from "node:fs/promises";
import { join } from "node:path";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { temporaryTimeOf } from "../../../filesystem/atomic/replace-through-temporary.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { NotFoundError } from "../../../filesystem/paths/file-system-errors.ts";
import { toSystemPath } from "../../../filesystem/worker/system-path.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** What goes with a vault, in this order. Nothing else in its data folder may be touched. */
export interface VaultFiles {
  readonly files: readonly string[];
  /** With all that they hold. */
  readonly folders: readonly string[];
  /** Only if nothing is left in them. */
  readonly emptyFolders: readonly string[];
  /** By this one, a folder of the user's is found again as long as anything is left. */
  readonly manifest?: string;
}

interface VaultPlace {
  readonly dataPath: string;
  /** Whether the application gave the vault this folder by itself: nobody else keeps anything there. */
  readonly isOwn: boolean;
  /** Datastore folders that aren't the vault's; unknown when its database could not be read. */
  readonly keptDatastores: readonly string[] | undefined;
  readonly otherDataPaths: readonly string[];
}

const { datastores, importStaging, application, augmentation, linkPreviews, inbox, manifest, sources } =
  VAULT_DATA_ENTRIES;
const AUGMENTATION_FILE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.db(-wal|-shm|-journal)?$/i;
const LINK_PREVIEW_FILE = /^[0-9a-f]{64}\./i;

/** Finds what the vault has made in its data folder. The user may have placed it among files of his own. */
export async function findVaultFiles(place: VaultPlace): Promise<VaultFiles> {
  const { dataPath, isOwn, keptDatastores, otherDataPaths } = place;
  const isFree = (path: string) => !otherDataPaths.some((other) => isInside(path, other));
  if (isOwn && isFree(dataPath)) return { files: [], folders: [dataPath], emptyFolders: [] };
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
    join(dataPath, sources),
    ...(await find("", ({ name }) => [sources, manifest].some((file) => temporaryTimeOf(file, name) > 0))),
    ...(isOwn ? [join(dataPath, manifest)] : []),
  ];
  return {
    files,
    folders: folders.filter(isFree),
    emptyFolders: [datastores, augmentation, linkPreviews, inbox].map((name) => join(dataPath, name)),
    ...(!isOwn && { manifest: join(dataPath, manifest) }),
  };
}

/** Removes as much as can be removed, and fails at the end if something could not be. */
export async function removeVaultFiles(
  fileSystem: FileSystemAPI,
  dataPath: string,
  { files, folders, emptyFolders, manifest }: VaultFiles,
): Promise<void> {
  const errors: unknown[] = [];
  const attempt = (removal: Promise<void>) =>
    removal.catch((error) => {
      if (!(error instanceof NotFoundError)) errors.push(error);
    });
  for (const path of files) await attempt(fileSystem.deleteFile(toSystemPath(path)));
  for (const path of folders) {
    await attempt(fileSystem.deleteDirectory(toSystemPath(path), { recursive: true }));
  }
  for (const path of emptyFolders) await attempt(removeIfEmpty(path));
  if (errors.length > 0) throw errors[0];
  // Where it is missing all of a sudden, so is the drive, and what seemed to be gone may still be there.
  if (manifest) await fileSystem.deleteFile(toSystemPath(manifest));
  // The root of a drive can't be removed.
  await rmdir(dataPath).catch(() => {});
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
