import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { mkdtemp, rm, stat } from "node:fs/promises";
import { basename, join, parse } from "node:path";
import { listFolder } from "../../features/import-v2/packages/event-folders.ts";
import { makeFolderWithin } from "../../filesystem/guards/make-folder-within.ts";
import { changeMode } from "../../libs/change-mode.ts";
import { copyFile } from "../../libs/copy-file.ts";
import { cutToBytes } from "../../libs/cut-to-bytes.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { nameStoredFile } from "../export/packaging/name-stored-file.ts";
import { VAULT_DATA_ENTRIES } from "../vault/vault-data-folder.ts";

interface Copy {
  readonly path: string;
  readonly state: string;
}

/** Folders with a shorter limit than usual are those of encrypted homes, and Windows counts the whole path. */
const LONGEST_NAME_BYTES = 120;
const READ_ONLY = 0o444;
/** Tells the copies of this run from those that an earlier one has left. */
const RUN = randomUUID().slice(0, 8);

const copies = new Map<string, Promise<Copy>>();

/**
 * Gives other programs a write-protected copy of a file that a vault stores, under the name by which people know it: what
 * they save must not change what was sent. It lies in the vault's folder, so that what is encrypted stays so.
 */
export async function copyForOthers(vaultFolder: string, file: string, name = ""): Promise<string> {
  const key = JSON.stringify([file, name]);
  const copy = reuse(copies.get(key), () => makeCopy(vaultFolder, file, name));
  copies.set(key, copy);
  return (await copy).path;
}

/** Deletes all copies of a vault's files. A program that shows one keeps it on some systems: then this fails. */
export async function deleteOpenedCopies(vaultFolder: string): Promise<void> {
  await rm(locateCopies(vaultFolder), { recursive: true, force: true });
}

/** Deletes those that earlier runs have left. */
export async function deleteEarlierCopies(vaultFolder: string): Promise<void> {
  const folder = locateCopies(vaultFolder);
  for (const name of await listFolder(folder)) {
    if (!name.startsWith(RUN)) await rm(join(folder, name), { recursive: true, force: true });
  }
}

const locateCopies = (vaultFolder: string): string =>
  join(vaultFolder, VAULT_DATA_ENTRIES.application, "opened");

/** Whoever has the right to write in a copy can do so all the same, by force. */
async function reuse(former: Promise<Copy> | undefined, make: () => Promise<Copy>): Promise<Copy> {
  const copy = await former?.catch(() => undefined);
  const state = copy && (await readState(copy.path).catch(() => undefined));
  return copy && copy.state === state ? copy : make();
}

async function makeCopy(vaultFolder: string, file: string, name: string): Promise<Copy> {
  let folder: string | undefined;
  try {
    const opened = locateCopies(vaultFolder);
    await makeFolderWithin(vaultFolder, opened);
    folder = await mkdtemp(join(opened, `${RUN}-`));
    const path = join(folder, nameCopy(file, name));
    await copyFile(file, path, constants.COPYFILE_FICLONE);
    await changeMode(path, READ_ONLY);
    return { path, state: await readState(path) };
  } catch (error) {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
    throw explain(error);
  }
}

function nameCopy(file: string, name: string): string {
  const known = nameStoredFile({ name: basename(file), filename: name, mime_type: null });
  const { name: stem, ext } = parse(known);
  return cutToBytes(stem, LONGEST_NAME_BYTES).trimEnd() + ext;
}

async function readState(path: string): Promise<string> {
  const { mtimeMs, size } = await stat(path);
  return `${mtimeMs} ${size}`;
}

function explain(cause: unknown): unknown {
  if (hasErrorCode(cause, "ENOSPC", "EDQUOT")) {
    const reason = "Other programs get a copy, and there is no room for one on the drive of the vault.";
    return new Error(`${reason} Make room on it, or save a copy elsewhere and open that.`, { cause });
  }
  if (hasErrorCode(cause, "EACCES", "EPERM", "EROFS")) {
    const reason = "Other programs get a copy, and Kestrune can’t write one to the folder of the vault.";
    return new Error(`${reason} Allow it to, or save a copy elsewhere and open that.`, { cause });
  }
  return cause;
}
