/*
 * Combines what a path tells (root, segments, extension) with what the disk tells (size, times,
 * kind) into one item.
 */
import type { FileStat } from "../adapters/storage-adapter.ts";
import type { FileSystemItem } from "../paths/file-system-item.ts";
import { FileSystemUtils } from "../paths/file-system-utils.ts";
import { parseVirtualPath } from "../paths/path-parser.ts";

// Storage tells neither the access time nor the permission bits.
const MODE = 0o644;

export function convertToFileSystemItem(path: string, fileStat: FileStat): FileSystemItem {
  const { scheme, vaultId = "", relativePath } = parseVirtualPath(path);
  const item = FileSystemUtils.createMinimalItem(`${scheme}://${vaultId}`, segmentsOf(relativePath));
  // What is neither folder nor file counts as a link, such as one leading out of its vault.
  return {
    ...item,
    type: fileStat.isDirectory ? "directory" : fileStat.isFile ? "file" : "symlink",
    size: fileStat.size,
    mimeType: FileSystemUtils.getMimeType(item.extension),
    createdAt: fileStat.created,
    birthTime: fileStat.created,
    modifiedAt: fileStat.modified,
    accessedAt: fileStat.modified,
    mode: MODE,
  };
}

export function depthOf(path: string): number {
  return segmentsOf(parseVirtualPath(path).relativePath).length;
}

/**
 * Leading, trailing and doubled slashes yield empty pieces, which are dropped.
 */
function segmentsOf(relativePath: string): string[] {
  return relativePath.split("/").filter(Boolean);
}
