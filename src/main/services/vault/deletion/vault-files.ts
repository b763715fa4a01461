import type { Dirent } from "node:fs";
import { lstat, readdir, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { listDatastoreFolders } from "../../../database/vault/kept-datastore-folders.ts";
import type { FileSystemAPI } from "../../../filesystem/api/file-system-api.ts";
import { temporaryTimeOf } from "../../../filesystem/atomic/replace-through-temporary.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { isFolder } from "../../../filesystem/guards/require-folder.ts";
import { NotFoundError } from "../../../filesystem/paths/file-system-errors.ts";
import { toSystemPath } from "../../../filesystem/worker/system-path.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { VAULT_DATA_ENTRIES } from "../vault-data-folder.ts";

/** What goes with a vault, in this order. Nothing else in its data folder may be touched. */
export interface VaultFiles {
  readonly dataPath: string;
  /** Files, and folders with all that they hold. Of a link, only itself. */
  readonly entries: readonly string[];
  /** Only if nothing is left in them. */
  readonly emptyFolders: readonly string[];
  /** By this one, a folder of the user's is found again as long as anything is left. */
  readonly manifest?: string;
}

interface ChosenFolder {
  readonly dataPath: string;
  readonly isOfVault: (datastore: string) => boolean;
}

const { datastores, importStaging, application, augmentation, linkPreviews, inbox, manifest, sources } =
  VAULT_DATA_ENTRIES;
const AUGMENTATION_FILE = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.db(-wal|-shm|-journal)?$/i;
const LINK_PREVIEW_FILE = /^[0-9a-f]{64}\./i;

/** In the folder that the application has given a vault by itself, only the inbox holds files of the user's. */
export async function findFilesOfOwnFolder(dataPath: string): Promise<VaultFiles> {
  // Where systems don't tell the two apart, people may have written its name otherwise.
  const isInbox = (name: string) => name.toLowerCase() === inbox.toLowerCase();
  const entries = (await listEntries(dataPath)).filter(({ name }) => !isInbox(name));
  return {
    dataPath,
    entries: entries.map(({ name }) => join(dataPath, name)),
    emptyFolders: [join(dataPath, inbox)],
  };
}

/**
 * Finds what the vault has made in a folder that the user has chosen, perhaps among files of his own. Where another vault has
 * sources, too, nobody knows whose the rest is.
 */
export async function findFilesOfChosenFolder(folder: ChosenFolder): Promise<VaultFiles> {
  const { dataPath, isOfVault } = folder;
  const find = async (name: string, isMade: (entry: Dirent) => boolean) =>
    (await listEntries(dataPath, name)).filter(isMade).map((entry) => join(dataPath, name, entry.name));
  const isOwn = (entry: Dirent) => entry.isDirectory() && isOfVault(entry.name);
  const isFile = (pattern: RegExp) => (entry: Dirent) => entry.isFile() && pattern.test(entry.name);
  const made = (await leavesSources(folder))
    ? await find(importStaging, isOwn)
    : [
        ...(await find("", (entry) => entry.isDirectory() && isWhollyMade(entry.name))),
        ...(await find(augmentation, isFile(AUGMENTATION_FILE))),
        ...(await find(linkPreviews, isFile(LINK_PREVIEW_FILE))),
        join(dataPath, sources),
      ];
  return {
    dataPath,
    entries: [
      ...made,
      ...(await find(datastores, isOwn)),
      ...(await find("", ({ name }) => [sources, manifest].some((file) => temporaryTimeOf(file, name) > 0))),
    ],
    emptyFolders: [datastores, augmentation, linkPreviews, inbox].map((name) => join(dataPath, name)),
    manifest: join(dataPath, manifest),
  };
}

const isWhollyMade = (name: string): boolean => name === importStaging || name === application;

/** Whether imported files have to stay: they are those of another vault, or lie behind a link. */
export async function leavesSources({ dataPath, isOfVault }: ChosenFolder): Promise<boolean> {
  const removable = (await listEntries(dataPath, datastores)).filter(({ name }) => isOfVault(name));
  const names = new Set(removable.map(({ name }) => name));
  for (const name of await listDatastoreFolders(dataPath)) {
    if (!names.has(name) && (await isFolder(join(dataPath, datastores, name, "events")))) return true;
  }
  return false;
}

/** Removes as much as can be removed, and fails at the end if something could not be. */
export async function removeVaultFiles(
  fileSystem: FileSystemAPI,
  { dataPath, entries, emptyFolders, manifest }: VaultFiles,
  otherDataPaths: readonly string[],
): Promise<void> {
  const errors: unknown[] = [];
  const attempt = (removal: Promise<void>) =>
    removal.catch((error) => {
      if (!(error instanceof NotFoundError)) errors.push(error);
    });
  for (const path of entries) {
    if (otherDataPaths.some((other) => isInside(path, other))) continue;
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

/** Nothing where the folder in the vault's is a link: what it leads to is somebody else's. */
async function listEntries(dataPath: string, name = ""): Promise<Dirent[]> {
  const folder = join(dataPath, name);
  try {
    if (name && !(await lstat(folder)).isDirectory()) return [];
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return [];
    throw error;
  }
}
