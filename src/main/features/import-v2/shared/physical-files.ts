/*
 * Writes, copies, moves and lists files, normalizing the paths it is given. Writing, copying and
 * moving run inside attempt, which logs an error and returns a result instead of rejecting, so
 * callers have to look at success. Listing and fsAtomicWriteRename give no such result: their
 * errors reach the caller as rejections.
 */
import { constants, type Dirent } from "node:fs";
import {
  chmod,
  copyFile,
  type FileHandle,
  lstat,
  open,
  readdir,
  rename,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import { basename, join, normalize } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface FileWriteResult {
  /** Empty after a failure. */
  readonly normalizedOutputPath: string;
  readonly success: boolean;
}

export interface ReadDirectoryOptions {
  readonly encoding?: BufferEncoding;
  readonly recursive?: boolean;
  readonly withFileTypes?: boolean;
}

export interface DirectoryItem {
  /** Relative to the folder that was read. */
  readonly name: string;
  /**
   * The folder joined with the name, so it is relative when the folder was given as a relative
   * path.
   */
  readonly path: string;
}

type Content = string | Uint8Array;

const OWNER_ONLY = 0o600;
/** Windows knows no such flag. */
const NO_FOLLOW: number = constants.O_NOFOLLOW ?? 0;
const FAILURE: FileWriteResult = { normalizedOutputPath: "", success: false };

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.files");

/** @uncalled It completes what importers may do with files. */
export function fsWriteFile(
  path: string,
  content: Content,
  encoding: BufferEncoding = "utf-8",
): Promise<FileWriteResult> {
  return attempt("Failed to write file", { path }, async () => {
    const target = normalize(path);
    // The mode counts only for a file that is created here. An existing one is overwritten and
    // keeps its own.
    await writeFile(target, content, { encoding, mode: OWNER_ONLY });
    return target;
  });
}

/** Writes a new file. Fails when anything lies at the path, be it a link. */
export function fsWriteFileExclusiveNoFollow(
  path: string,
  content: Content,
  encoding: BufferEncoding = "utf-8",
): Promise<FileWriteResult> {
  const failure = "Failed to exclusively write file without following target symlinks";
  return attempt(failure, { path }, async () => {
    const target = normalize(path);
    // O_EXCL together with O_CREAT makes looking and creating a single step, and refuses links
    // even when they lead nowhere.
    const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW;
    // Stays outside the try block: when opening fails, whatever lies at the path belongs to
    // someone else and must not be removed below.
    const file = await open(target, flags, OWNER_ONLY);
    try {
      await writeAndClose(file, content, encoding);
    } catch (error) {
      // Half a file would stand in the way of the next attempt.
      await rm(target, { force: true });
      throw error;
    }
    return target;
  });
}

/**
 * Replaces the content of an existing file that is no link.
 * @uncalled As `fsWriteFile`.
 */
export function fsWriteFileOverwriteNoFollow(
  path: string,
  content: Content,
  encoding: BufferEncoding = "utf-8",
): Promise<FileWriteResult> {
  return attempt("Failed to overwrite file without following target symlinks", { path }, async () => {
    const target = normalize(path);
    // lstat looks at the link itself, not at what it leads to, and rejects when nothing is there.
    // Where NO_FOLLOW is 0, this check alone finds links.
    if ((await lstat(target)).isSymbolicLink()) throw new Error("Refusing to overwrite a symlink target");
    // Without O_CREAT, a missing file is an error. Opening already empties the file, so a write
    // that fails afterwards doesn't leave the old content.
    const file = await open(target, constants.O_WRONLY | constants.O_TRUNC | NO_FOLLOW);
    await writeAndClose(file, content, encoding);
    return target;
  });
}

/** @uncalled As `fsWriteFile`. */
export function fsCopyFile(copyFromPath: string, copyToPath: string): Promise<FileWriteResult> {
  return attempt("Failed to copy file", { copyFromPath, copyToPath }, async () => {
    const target = normalize(copyToPath);
    await copyFile(normalize(copyFromPath), target);
    // A copy can take over the mode of its source, and a file that was already there keeps its
    // own, so the mode is set afterwards in both cases.
    await chmod(target, OWNER_ONLY);
    return target;
  });
}

/**
 * Moves a file into a folder, or to a path that names the file itself.
 * @uncalled As `fsWriteFile`.
 */
export async function fsMoveFile(
  sourcePath: string,
  destinationPath: string,
  isDestinationFilename = false,
): Promise<FileWriteResult> {
  const source = normalize(sourcePath);
  const destination = normalize(destinationPath);
  // "a.txt" moved to an existing folder "inner" becomes "inner/a.txt". If "inner" doesn't exist,
  // the file itself gets that name.
  const goesIntoFolder = !isDestinationFilename && (await isFolder(destination));
  const target = goesIntoFolder ? join(destination, basename(source)) : destination;
  return attempt(`Could not move file to ${target}`, {}, async () => {
    // Replaces a file that already lies at the target. Between two file systems a rename fails,
    // which gives a failed result.
    await rename(source, target);
    logger.info(`Moved file to ${target}`);
    return target;
  });
}

/** @uncalled As `fsWriteFile`. */
export async function fsReadDirectory(
  path: string,
  options: ReadDirectoryOptions & { readonly withFileTypes: true },
): Promise<Dirent[]>;
export async function fsReadDirectory(
  path: string,
  options?: ReadDirectoryOptions & { readonly withFileTypes?: false },
): Promise<DirectoryItem[]>;
export async function fsReadDirectory(
  path: string,
  { encoding = "utf-8", recursive = false, withFileTypes = false }: ReadDirectoryOptions = {},
): Promise<Dirent[] | DirectoryItem[]> {
  const folder = normalize(path);
  if (withFileTypes) return readdir(folder, { encoding, recursive, withFileTypes });
  const names = await readdir(folder, { encoding, recursive });
  // When reading recursively, a name can hold folders, such as "inner/a.txt", and joining it still
  // gives the right path.
  return names.map((name) => ({ name, path: join(folder, name) }));
}

/** Puts a finished temporary file in its place, with its content safe on the disk. */
export async function fsAtomicWriteRename(temporaryPath: string, finalPath: string): Promise<void> {
  const srcPath = normalize(temporaryPath);
  // "r+" neither creates nor empties the file, but opens it for writing, which Windows demands for
  // a flush. A missing temporary file fails here, before the final path is touched.
  const file = await open(srcPath, "r+");
  try {
    // Has to come before the rename. Otherwise a power cut could leave the final name on a file
    // whose content never reached the disk.
    await file.datasync();
  } catch (error) {
    // EINVAL means that the file system can't flush, so the work goes on. After other errors, such
    // as EIO, the rename is never reached and the old file stays.
    if (!hasErrorCode(error, "EINVAL")) throw error;
    const details = { srcPath, code: "EINVAL" };
    logger.warn("fsAtomicWriteRename: fdatasync not supported, proceeding without it", details);
  } finally {
    // Caught here, because an error thrown while closing would hide that of the flush, or stop a
    // rename whose content is already flushed.
    await file.close().catch((error) => {
      const details = { srcPath, error: messageOf(error) };
      logger.warn("fsAtomicWriteRename: handle.close failed; rename will proceed", details);
    });
  }
  await rename(srcPath, normalize(finalPath));
}

/**
 * Turns the outcome of a write into a result. The callback returns the path it finally used, which
 * can differ from the one asked for, as when a file moves into a folder.
 */
async function attempt(
  failure: string,
  details: Readonly<Record<string, string>>,
  write: () => Promise<string>,
): Promise<FileWriteResult> {
  try {
    return { normalizedOutputPath: await write(), success: true };
  } catch (error) {
    logger.error(failure, { error: messageOf(error), ...details });
    return FAILURE;
  }
}

/**
 * Takes over the handle and closes it whether or not the write succeeds. A failure to close
 * rejects too, so it counts as a failed write.
 */
async function writeAndClose(file: FileHandle, content: Content, encoding: BufferEncoding): Promise<void> {
  try {
    await file.writeFile(content, { encoding });
  } finally {
    await file.close();
  }
}

/**
 * Follows links, so a link to a folder counts as one. An error, such as for a missing path, means
 * no.
 */
async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
}
