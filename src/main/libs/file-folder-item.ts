import type { Stats } from "node:fs";
import { lstat, stat } from "node:fs/promises";
import { basename, dirname, extname, normalize } from "node:path";
import { hasErrorCode } from "./has-error-code.ts";

/** A file or folder as the older handlers and the window know it. */
export interface FileFolderItem {
  readonly name: string;
  readonly path: string;
  readonly directoryPath: string;
  readonly isDirectory: boolean;
  readonly isFile: boolean;
  readonly isSymbolicLink: boolean;
  /** Bytes. */
  readonly fileSize: number;
  readonly modifiedTime: Date;
  /** The earliest time that the file system tells: copies are born later than they were changed. */
  readonly createdTime: Date;
  readonly birthTime: Date;
  readonly accessTime: Date;
  readonly mode: number;
  /** With its dot. */
  readonly extension: string;
}

/** A link is described by what it leads to. */
export async function readFileFolderItem(path: string): Promise<FileFolderItem> {
  const own = await lstat(path);
  const status = own.isSymbolicLink() ? await followLink(path, own) : own;
  const normalized = normalize(path);
  return {
    name: basename(path),
    path: normalized,
    directoryPath: dirname(normalized),
    isDirectory: status.isDirectory(),
    isFile: status.isFile(),
    isSymbolicLink: own.isSymbolicLink(),
    fileSize: status.size,
    modifiedTime: status.mtime,
    createdTime: new Date(Math.min(status.birthtimeMs, status.ctimeMs, status.mtimeMs)),
    birthTime: status.birthtime,
    accessTime: status.atime,
    mode: status.mode,
    extension: extname(path),
  };
}

async function followLink(path: string, link: Stats): Promise<Stats> {
  try {
    return await stat(path);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ELOOP")) return link;
    throw error;
  }
}
